#include "support/server.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <sstream>
#include <thread>

namespace tavro::test {

int free_port() {
    const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    socklen_t size = sizeof address;
    ::bind(socket, reinterpret_cast<sockaddr*>(&address), size);
    ::getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
    ::close(socket);
    return ntohs(address.sin_port);
}

ServerProcess::ServerProcess(Environment environment)
    : port_(free_port()), base_("http://127.0.0.1:" + std::to_string(port_)) {
    environment.insert({{"PATH", "/usr/bin:/bin"},
                        {"TAVRO_DATA_DIR", folder_.path()},
                        {"TAVRO_MASTER_KEY", kMasterKey},
                        {"CORE_SERVICE_TOKEN", kServiceToken},
                        {"CORE_ADMIN_TOKEN", kAdminToken},
                        {"CORE_PROVISION_TOKEN", kProvisionToken},
                        {"CORE_BIND", "127.0.0.1"},
                        {"CORE_PORT", std::to_string(port_)}});
    std::vector<std::string> texts;
    for (const auto& [name, value] : environment) texts.push_back(name + "=" + value);
    std::vector<char*> words;
    for (auto& text : texts) words.push_back(text.data());
    words.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    const auto log = (folder_.path() / "output.log").string();
    posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    posix_spawn_file_actions_addopen(&files, STDOUT_FILENO, log.c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600);
    posix_spawn_file_actions_adddup2(&files, STDOUT_FILENO, STDERR_FILENO);
    std::string program = TAVRO_CORE;
    char* arguments[] = {program.data(), nullptr};
    if (::posix_spawn(&pid_, program.c_str(), &files, nullptr, arguments, words.data()) != 0)
        throw Error("the server program does not start");
    posix_spawn_file_actions_destroy(&files);
}

ServerProcess::~ServerProcess() {
    if (status_ >= 0) return;
    signal(SIGKILL);
    wait();
}

bool ServerProcess::healthy() {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    while (std::chrono::steady_clock::now() < deadline) {
        int status = 0;
        if (::waitpid(pid_, &status, WNOHANG) == pid_) {
            status_ = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
            return false;
        }
        try {
            return client_.send({.url = url("/health")}).status == 200;
        } catch (const Error&) {
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
    }
    return false;
}

void ServerProcess::signal(int number) const { ::kill(pid_, number); }

int ServerProcess::wait() {
    if (status_ >= 0) return status_;
    int status = 0;
    ::waitpid(pid_, &status, 0);
    status_ = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    return status_;
}

std::string ServerProcess::output() const {
    std::stringstream text;
    text << std::ifstream(folder_.path() / "output.log").rdbuf();
    return text.str();
}

net::Response ServerProcess::send(const std::string& method, const std::string& path, const std::string& token,
                                  const std::string& body, net::Headers headers) {
    if (!token.empty()) headers.add("authorization", "Bearer " + token);
    if (!body.empty()) headers.add("content-type", "application/json");
    return client_.send({.method = method, .url = url(path), .headers = std::move(headers), .body = body});
}

}  // namespace tavro::test
