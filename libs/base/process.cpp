#include "base/process.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "base/error.h"

extern char** environ;

namespace tavro {

namespace {

struct Pipe {
    Pipe() {
        if (::pipe2(ends, O_CLOEXEC) != 0) throw Error(std::strerror(errno));
    }
    ~Pipe() {
        close_read();
        close_write();
    }
    void close_read() { close_end(ends[0]); }
    void close_write() { close_end(ends[1]); }
    static void close_end(int& end) {
        if (end >= 0) ::close(end);
        end = -1;
    }
    int ends[2];
};

struct FileActions {
    FileActions() { posix_spawn_file_actions_init(&actions); }
    ~FileActions() { posix_spawn_file_actions_destroy(&actions); }
    posix_spawn_file_actions_t actions;
};

void write_all(int descriptor, std::string_view bytes) {
    while (!bytes.empty()) {
        const auto written = ::write(descriptor, bytes.data(), bytes.size());
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) return;  // the program did not want all of it
        bytes.remove_prefix(static_cast<std::size_t>(written));
    }
}

std::string read_all(int descriptor) {
    std::string bytes;
    char buffer[4096];
    while (true) {
        const auto size = ::read(descriptor, buffer, sizeof buffer);
        if (size < 0 && errno == EINTR) continue;
        if (size <= 0) return bytes;
        bytes.append(buffer, static_cast<std::size_t>(size));
    }
}

}  // namespace

ProcessResult run_process(const std::vector<std::string>& arguments, std::string_view input) {
    Pipe in, out;
    FileActions files;
    posix_spawn_file_actions_adddup2(&files.actions, in.ends[0], STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&files.actions, out.ends[1], STDOUT_FILENO);
    posix_spawn_file_actions_addopen(&files.actions, STDERR_FILENO, "/dev/null", O_WRONLY, 0);

    std::vector<char*> words;
    for (const auto& argument : arguments) words.push_back(const_cast<char*>(argument.c_str()));
    words.push_back(nullptr);
    pid_t pid = 0;
    if (const int error = ::posix_spawnp(&pid, words[0], &files.actions, nullptr, words.data(), environ))
        throw Error(std::strerror(error));

    in.close_read();
    out.close_write();
    // Inputs here are shorter than a pipe holds, so writing first cannot lock up with the program's output.
    write_all(in.ends[1], input);
    in.close_write();
    ProcessResult result{0, read_all(out.ends[0])};
    int status = 0;
    while (::waitpid(pid, &status, 0) < 0 && errno == EINTR) {
    }
    result.status = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    return result;
}

}  // namespace tavro
