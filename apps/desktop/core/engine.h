#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/json.h"
#include "base/process.h"
#include "core/settings.h"

namespace tavro::desktop {

struct EngineStatus {
    bool available = false;  // the application has a server program
    bool running = false;    // the server answered just now
    std::optional<std::uint16_t> port;
    std::string workspace;
    std::optional<std::string> version;
    std::optional<bool> encrypted;
    std::string detail;  // why the last start failed or the server ended
    std::string work;    // what a server that starts is doing, in its words; empty when it says nothing
    // The address that the person must open themselves, since a subcommand waits for them and no browser opened.
    std::string left_to_person;
};

// The server's refusal of a call. The text is its sentence for the person, or names the status when it gave none.
struct Refusal : Error {
    Refusal(std::uint16_t status, Json answer);

    const std::uint16_t status;
    const Json answer;
};

struct EngineLimits {
    std::chrono::seconds start{20};  // until a new server listens, or says again what it is doing
    std::chrono::seconds call{20};   // for a call, unless its route is known to be slow
};

// Supervises the server, tavro-core, as the application's child. Every function may be called from any thread and may
// block; failures are Errors.
class Engine {
  public:
    // Removes the core.json of a run that crashed.
    Engine(std::filesystem::path app_folder, std::optional<std::filesystem::path> executable, EngineLimits limits = {});
    ~Engine() { close(); }

    // Raised by the next `stop`. Whoever will start the server takes it at the moment when the person asks, so that a
    // later "Lock now" or "Quit" wins however long the way to the start is.
    std::stop_token next_stop();

    // Replaces a running server, and returns when the new one listens and core.json names it. Without a key, the server
    // finds it in the keychain. Starts take turns. One whose token is raised fails without leaving its text in the
    // status.
    void start(const Settings& settings, const std::optional<std::string>& key, const std::stop_token& asked);

    // Raises every token that `next_stop` has given, without waiting.
    void abandon_starts();
    // Abandons the starts, ends the server within some 3 seconds and removes core.json. Never fails.
    void stop();
    // A stop after which nothing starts any more. It returns when no child is left, a subcommand neither.
    void close();

    bool available() const { return executable_.has_value(); }
    EngineStatus status();
    // Waits until a start that is under way has ended. Then runs the step while no server can start, or gives false
    // when there is one.
    bool while_stopped(const std::function<void()>& step);

    // One call of the server's local API. A status of 400 or more fails with a Refusal.
    Json local(std::string_view method, std::string_view path, const std::optional<Json>& body = std::nullopt);
    // The actions are "login", "status" and "logout".
    Json account(std::string_view action);

    // Runs the server's program with these arguments and waits for its end. The token is one of `next_stop`; when it
    // is raised, the program is killed and the result is absent.
    std::optional<Child::Collected> run_subcommand(std::vector<std::string> arguments, const std::stop_token& cancel);

    std::filesystem::path log_file() const { return folder_ / "core.log"; }

  private:
    struct Server {
        Child child;
        std::uint16_t port;
        std::string token;
        std::stop_token asked;
        bool starting = true;
        std::string work;  // what it said last while it started
    };

    void run_server(const Settings& settings, const std::optional<std::string>& key, const std::stop_token& asked);
    bool comes_up(const std::stop_token& asked);
    void publish(std::string_view connection);
    void end_server(std::chrono::milliseconds grace);
    // Needs `mutex_`.
    void notice_exit();
    // The last lines of the current or last server.
    std::string log_tail() const;
    std::filesystem::path core_json() const { return folder_ / "core.json"; }

    const std::filesystem::path folder_;
    const std::optional<std::filesystem::path> executable_;
    const EngineLimits limits_;

    // Held for a whole start or stop, so that two servers never run on the same data. It is taken before `mutex_`.
    std::mutex turn_;
    // Held, shared, by each subcommand while it runs.
    std::shared_mutex subcommands_;
    // Guards the members below. It is never held across a probe, a sleep or a call.
    std::mutex mutex_;
    std::optional<Server> server_;
    std::streamoff log_start_ = 0;  // where that server's lines begin in the log, which holds those of earlier ones too
    std::string workspace_;
    std::string last_error_;
    std::string left_to_person_;
    std::stop_source next_stop_;
    bool closed_ = false;
};

}  // namespace tavro::desktop
