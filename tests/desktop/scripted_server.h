#pragma once

#include <signal.h>

#include <mutex>

#include "base/text.h"
#include "net/server.h"
#include "support/desktop.h"
#include "support/eventually.h"
#include "support/programs.h"

namespace tavro::test {

// The end of a script that stays, as a server does, until it is stopped or the application has gone. Once a Listener
// answers in its place, it says so to the application.
inline const std::string kStay =
    "echo $$ >>pids; while kill -0 $PPID; do if [ -e listening ]; then rm listening; echo >&3; fi; sleep 0.05; done";

inline void write_script(const std::filesystem::path& file, const std::string& code) {
    std::filesystem::create_directories(file.parent_path());
    write_file(file, "#!/bin/sh\ncd \"$HOME\"\n" + code + "\n", 0700);
}

inline bool is_alive(pid_t pid) { return ::kill(pid, 0) == 0; }

// Answers on a scripted server's port in its place, and notes every request but those of the status loop.
class Listener {
  public:
    // Runs before each answer, side by side with those of other requests, and may wait.
    using Hook = std::function<void(const net::Request&)>;

    explicit Listener(int port, Hook hook = {})
        : hook_(std::move(hook)), server_({.port = std::to_string(port)}, pool_, [this](const net::Request&) {
              return net::Plan{.handle = [this](const net::Request& request) { return answer(request); }};
          }) {}

    void on(const std::string& path, int status, const std::string& body) {
        const std::lock_guard lock(mutex_);
        answers_[path] = {.status = status, .body = body};
    }

    // Gives the requests whose path does or does not begin so as "METHOD target body", and forgets them.
    std::vector<std::string> take(std::string_view start, bool matching = true) {
        const std::lock_guard lock(mutex_);
        std::vector<std::string> taken, kept;
        for (const auto& line : lines_)
            (line.substr(line.find(' ') + 1).starts_with(start) == matching ? taken : kept).push_back(line);
        lines_ = kept;
        return taken;
    }

  private:
    net::Response answer(const net::Request& request) {
        if (hook_) hook_(request);
        const std::lock_guard lock(mutex_);
        if (request.path != "/health" && request.path != "/local/status") {
            lines_.push_back(request.method + " " + request.path + (request.query.empty() ? "" : "?" + request.query) +
                             (request.body.empty() ? "" : " " + request.body));
        }
        return answers_.contains(request.path) ? answers_.at(request.path) : net::Response{.body = "{}"};
    }

    const Hook hook_;
    std::mutex mutex_;
    std::map<std::string, net::Response> answers_;
    std::vector<std::string> lines_;
    BlockingPool pool_;
    net::Server server_;
};

// Copies the driver into the session. It starts the script beside it in the server's place, in the home folder.
inline std::filesystem::path copy_driver(const DesktopSession& session) {
    const auto copy = session.home() / "bin/driver";
    std::filesystem::create_directory(copy.parent_path());
    std::filesystem::copy_file(built_file("tavro-desktop-driver"), copy);
    return copy;
}
inline void set_server_script(const DesktopSession& session, const std::string& code) {
    write_script(session.home() / "bin/tavro-core", code);
}

// The application in a session of its own, with a shell script in the server's place.
struct ScriptedApp {
    ScriptedApp() : program(copy_driver(session)) {}
    explicit ScriptedApp(const std::string& script, const Environment& more = {}) : ScriptedApp() {
        set_script(script);
        start(more);
    }

    void set_script(const std::string& script) const { set_server_script(session, script); }
    void start(const Environment& more = {}) {
        driver.emplace(session.environment(more), std::vector{program.string()});
    }
    Driver* operator->() { return &*driver; }

    int starting_port() {
        const auto starting = [](Json& state) {
            return state["engine"]["port"].is_number() && state["engine"]["running"] == false;
        };
        return driver->wait_for_state(starting)["engine"]["port"];
    }

    // Lets the server that is starting become healthy.
    Listener& listen(Listener::Hook hook = {}) {
        listener.emplace(starting_port(), std::move(hook));
        write_file(session.home() / "listening", "");
        driver->wait_until_running();
        return *listener;
    }

    std::string wait_for_failure() {
        return driver->wait_for_state([](Json& state) { return state["engine"]["detail"] != ""; })["engine"]["detail"];
    }

    // The process of the script's first, second, ... run that reached `kStay`.
    pid_t pid(std::size_t run = 1) const {
        std::vector<std::string> lines;
        const auto file = session.home() / "pids";
        if (!eventually([&] { return exists(file) && (lines = split(read_file(file), '\n')).size() > run; }))
            throw Error("the script did not run");
        return std::stoi(lines[run - 1]);
    }

    DesktopSession session;
    const std::filesystem::path program;
    std::optional<Listener> listener;
    std::optional<Driver> driver;
};

}  // namespace tavro::test
