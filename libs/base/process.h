#pragma once

#include <sys/types.h>
#include <functional>

#include <chrono>
#include <filesystem>
#include <map>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"

namespace tavro {

using Environment = std::map<std::string, std::string>;

// This program's own environment, byte for byte.
Environment own_environment();

// The first executable file of that name in the folders of PATH.
std::optional<std::filesystem::path> find_on_path(std::string_view program);

// Another program, started by this one. It gets no descriptor but its three standard streams and the one for its word,
// and every signal reaches it with its default handling, whatever this program blocks or ignores. One that still runs
// when this goes is killed; either way it is reaped. For one thread at a time.
class Child {
  public:
    struct Options {
        std::vector<std::string> arguments;           // the first is the program, looked up on our PATH
        std::optional<Environment> environment = {};  // absent: ours
        // Standard input and output are pipes for `exchange`. Otherwise they are /dev/null, as standard error is.
        bool pipe_input = false;
        bool pipe_output = false;
        // Standard error, and standard output unless it is a pipe, are appended to this file, readable by its owner.
        std::optional<std::filesystem::path> log = {};
        // The child leaves our terminal, so that Ctrl-C does not reach it.
        bool own_session = false;
        // Standard error is a pipe for `collect`, in place of the log.
        bool pipe_errors = false;
        // The descriptor `kWordDescriptor` is a pipe for `new_words`.
        bool pipe_word = false;
    };
    static constexpr int kWordDescriptor = 3;
    struct Collected {
        int status;
        std::string output;
        std::string errors;
    };

    // Fails with the system's reason when the program cannot be started.
    explicit Child(const Options& options);
    ~Child();
    Child(Child&& other) noexcept;
    Child& operator=(Child&&) = delete;

    pid_t pid() const { return pid_; }

    // Writes the input and closes that pipe, and reads the output to its end. The child need not take all of its input,
    // but this program must ignore SIGPIPE.
    std::string exchange(std::string_view input);
    // Writes a line or two, which an empty pipe takes at once, and closes that pipe. Fails with the system's reason
    // when the child has closed its end.
    void hand_over(std::string_view input);
    // The lines that the child has written to its descriptor for that since the last call. Does not wait. The child
    // writes each line at once.
    std::vector<std::string> new_words();
    // Reads both outputs until the child ends, and not until the pipes do: a program that it started may hold them for
    // much longer. Absent when the flag is raised first. `hear` is given each of the `new_words` meanwhile.
    std::optional<Collected> collect(const std::stop_token& cancel,
                                     const std::function<void(const std::string& word)>& hear = {});

    // Both do nothing once the child was reaped: its number may be another process's by then.
    void signal(int number) const;
    void terminate() const;

    // The exit status; 128 + the signal's number for a killed program.
    int wait();
    // Absent when the child still runs after that time.
    std::optional<int> wait_for(std::chrono::milliseconds duration);

  private:
    bool reap(int flags);

    pid_t pid_ = 0;
    std::optional<int> status_;
    Descriptor input_, output_, errors_, word_;
};

struct ProcessResult {
    int status;
    std::string output;
};

// Runs a program, hands it the input and waits for its end. What it writes on standard error is dropped.
ProcessResult run_process(const std::vector<std::string>& arguments, std::string_view input = {});

// Starts a program that may outlive this one, such as a browser, and does not wait. It leaves no zombie. Our own
// environment may hold the master key and the tokens, so the caller says what the program gets. `ended` is called with
// the exit status, on another thread and maybe long after.
void start_detached(const std::vector<std::string>& arguments, const Environment& environment,
                    std::function<void(int status)> ended);

}  // namespace tavro
