#include "base/process.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <thread>

#include "base/cancel.h"
#include "base/error.h"
#include "base/platform.h"
#include "base/text.h"
#include "base/thread.h"

extern char** environ;

namespace tavro {

namespace {

constexpr auto kWaitStep = std::chrono::milliseconds(2);
constexpr auto kCollectStep = std::chrono::milliseconds(20);
// The status of a child whose own was lost, because something else in this process reaped it.
constexpr int kUnknownStatus = 255;

void check(int error) {
    if (error != 0) throw Error(std::strerror(error));
}

// The list of C strings that the system takes. The texts must outlive it.
std::vector<char*> c_strings(const std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (const auto& text : texts) pointers.push_back(const_cast<char*>(text.c_str()));
    pointers.push_back(nullptr);
    return pointers;
}

// What the system does for a child between its creation and the start of its program.
class Spawn {
  public:
    Spawn() {
        posix_spawn_file_actions_init(&files_);
        posix_spawnattr_init(&attributes_);
    }
    ~Spawn() {
        posix_spawn_file_actions_destroy(&files_);
        posix_spawnattr_destroy(&attributes_);
    }
    Spawn(const Spawn&) = delete;
    Spawn& operator=(const Spawn&) = delete;

    // Gives our end of a pipe that is this descriptor of the child. The standard streams come first, because another
    // descriptor of the child may have the number of one of our ends.
    Descriptor pipe(int stream) {
        const auto [reading, writing] = platform::make_pipe();
        Descriptor ours(stream == STDIN_FILENO ? writing : reading);
        childs_ends_.emplace_back(stream == STDIN_FILENO ? reading : writing);
        check(posix_spawn_file_actions_adddup2(&files_, childs_ends_.back().number(), stream));
        first_closed_ = std::max(first_closed_, stream + 1);
        return ours;
    }

    void open(int stream, const std::optional<std::filesystem::path>& file) {
        const int flags = file ? O_WRONLY | O_CREAT | O_APPEND : O_RDWR;
        check(posix_spawn_file_actions_addopen(&files_, stream, file ? file->c_str() : "/dev/null", flags, kOwnerOnly));
    }

    pid_t start(const Child::Options& options) {
        sigset_t none, all;
        sigemptyset(&none);
        sigfillset(&all);
        check(posix_spawnattr_setsigmask(&attributes_, &none));
        check(posix_spawnattr_setsigdefault(&attributes_, &all));
        check(posix_spawnattr_setflags(&attributes_, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF |
                                                         (options.own_session ? POSIX_SPAWN_SETSID : 0) |
                                                         platform::close_descriptors_from(first_closed_, files_)));

        std::vector<std::string> settings;
        for (const auto& [name, value] : options.environment.value_or(Environment()))
            settings.push_back(name + "=" + value);
        const auto words = c_strings(options.arguments), environment = c_strings(settings);
        pid_t pid = 0;
        check(::posix_spawnp(&pid, options.arguments.at(0).c_str(), &files_, &attributes_, words.data(),
                             options.environment ? environment.data() : environ));
        return pid;
    }

  private:
    posix_spawn_file_actions_t files_;
    posix_spawnattr_t attributes_;
    std::vector<Descriptor> childs_ends_;
    int first_closed_ = STDERR_FILENO + 1;
};

bool worth_repeating(ssize_t result) { return result < 0 && (errno == EINTR || errno == EAGAIN); }

// Appends what the pipe holds now, and closes a pipe that has ended. The buffer has the size of a full pipe.
void read_available(Descriptor& pipe, std::string& text) {
    pollfd readable{pipe.number(), POLLIN, 0};
    if (::poll(&readable, 1, 0) <= 0) return;
    char buffer[65536];
    const auto size = ::read(pipe.number(), buffer, sizeof buffer);
    if (size > 0) {
        text.append(buffer, static_cast<std::size_t>(size));
    } else if (!worth_repeating(size)) {
        pipe.close();
    }
}

}  // namespace

Environment own_environment() {
    Environment environment;
    for (char** entry = environ; *entry; ++entry) {
        const std::string_view setting = *entry;
        if (const auto sign = setting.find('='); sign != std::string_view::npos)
            environment.emplace(setting.substr(0, sign), setting.substr(sign + 1));
    }
    return environment;
}

std::optional<std::filesystem::path> find_on_path(std::string_view program) {
    const char* folders = std::getenv("PATH");
    for (const auto& folder : split(folders ? folders : "", ':')) {
        const auto file = std::filesystem::path(folder) / program;
        std::error_code missing;
        if (!folder.empty() && std::filesystem::is_regular_file(file, missing) && ::access(file.c_str(), X_OK) == 0)
            return file;
    }
    return std::nullopt;
}

Child::Child(const Options& options) {
    Spawn spawn;
    if (options.pipe_input) {
        input_ = spawn.pipe(STDIN_FILENO);
        ::fcntl(input_.number(), F_SETFL, O_NONBLOCK);
    } else {
        spawn.open(STDIN_FILENO, std::nullopt);
    }
    if (options.pipe_output) {
        output_ = spawn.pipe(STDOUT_FILENO);
    } else {
        spawn.open(STDOUT_FILENO, options.log);
    }
    if (options.pipe_errors) {
        errors_ = spawn.pipe(STDERR_FILENO);
    } else {
        spawn.open(STDERR_FILENO, options.log);
    }
    if (options.pipe_word) word_ = spawn.pipe(kWordDescriptor);
    pid_ = spawn.start(options);
}

Child::Child(Child&& other) noexcept
    : pid_(other.pid_),
      status_(std::exchange(other.status_, kUnknownStatus)),
      input_(std::move(other.input_)),
      output_(std::move(other.output_)),
      errors_(std::move(other.errors_)),
      word_(std::move(other.word_)) {}

Child::~Child() {
    signal(SIGKILL);
    wait();
}

// Writing and reading go side by side: a child that answers while it reads would otherwise fill its pipe and wait.
std::string Child::exchange(std::string_view input) {
    std::string output;
    while (true) {
        if (input.empty()) input_.close();
        if (!input_ && !output_) return output;
        pollfd pipes[] = {{input_.number(), POLLOUT, 0}, {output_.number(), POLLIN, 0}};
        if (::poll(pipes, 2, -1) < 0 && errno != EINTR) throw Error(std::strerror(errno));
        if (pipes[0].revents) {
            const auto written = ::write(input_.number(), input.data(), input.size());
            if (!worth_repeating(written))
                input.remove_prefix(written < 0 ? input.size() : static_cast<std::size_t>(written));
        }
        if (pipes[1].revents) read_available(output_, output);
    }
}

void Child::hand_over(std::string_view input) {
    const Descriptor pipe = std::move(input_);
    if (::write(pipe.number(), input.data(), input.size()) < 0) throw Error(std::strerror(errno));
}

std::vector<std::string> Child::new_words() {
    std::string words;
    read_available(word_, words);
    auto lines = split(words, '\n');
    // Behind the last line break there is nothing.
    lines.pop_back();
    return lines;
}

std::optional<Child::Collected> Child::collect(const std::stop_token& cancel,
                                               const std::function<void(const std::string& word)>& hear) {
    Collected collected{};
    while (true) {
        // The end is noted before the pipes are read, so that the child's last words are not missed.
        const bool ended = reap(WNOHANG);
        read_available(output_, collected.output);
        read_available(errors_, collected.errors);
        for (const auto& word : new_words()) hear(word);
        if (ended) break;
        if (!sleep_for(cancel, kCollectStep)) return std::nullopt;
    }
    collected.status = *status_;
    return collected;
}

void Child::signal(int number) const {
    if (!status_) ::kill(pid_, number);
}

void Child::terminate() const { signal(SIGTERM); }

bool Child::reap(int flags) {
    if (status_) return true;
    int status = 0;
    const pid_t ended = ::waitpid(pid_, &status, flags);
    if (ended == pid_) status_ = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    if (ended < 0 && errno != EINTR) status_ = kUnknownStatus;
    return status_.has_value();
}

int Child::wait() {
    while (!reap(0)) {
    }
    return *status_;
}

// The systems have no common way to wait for a child with a time limit, so this looks again and again.
std::optional<int> Child::wait_for(std::chrono::milliseconds duration) {
    const auto deadline = deadline_after(duration);
    while (!reap(WNOHANG) && std::chrono::steady_clock::now() < deadline) std::this_thread::sleep_for(kWaitStep);
    return status_;
}

ProcessResult run_process(const std::vector<std::string>& arguments, std::string_view input) {
    Child child({.arguments = arguments, .pipe_input = true, .pipe_output = true});
    auto output = child.exchange(input);
    return {child.wait(), std::move(output)};
}

void start_detached(const std::vector<std::string>& arguments, const Environment& environment,
                    std::function<void(int status)> ended) {
    const auto child = std::make_shared<Child>(
        Child::Options{.arguments = arguments, .environment = environment, .own_session = true});
    Thread([child, ended = std::move(ended)] { ended(child->wait()); }).detach();
}

}  // namespace tavro
