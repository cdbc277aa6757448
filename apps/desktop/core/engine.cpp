#include "core/engine.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <signal.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <utility>

#include "base/browser_page.h"
#include "base/cancel.h"
#include "base/crypto.h"
#include "base/error.h"
#include "base/files.h"
#include "base/json_view.h"
#include "base/text.h"
#include "core/attempt.h"
#include "core/environment.h"
#include "core/loopback.h"
#include "net/unused_port.h"

namespace tavro::desktop {

namespace {

using namespace std::chrono_literals;

constexpr const char* kNotBundled = "the core is not bundled in this build";
constexpr const char* kNotRunning = "the core is not running";
constexpr const char* kStopped = "the core stopped:\n";

constexpr std::size_t kTokenBytes = 24;
// The server is up within some tens of milliseconds.
constexpr auto kStartPause = 20ms;
constexpr auto kStatusProbeLimit = 600ms;
constexpr auto kStopGrace = 2950ms;
constexpr std::streamoff kTailBytes = 64 * 1024;
constexpr std::size_t kTailLines = 4;

// These routes do their work even when the caller has given up, so a short limit would report success as failure.
constexpr std::pair<std::string_view, std::chrono::seconds> kSlowRoutes[] = {
    {"/local/mcp/bring_in", 600s},  // waits for other tools of the same server
    {"/local/mcp/", 120s},
    {"/local/connections", 120s},
    {"/local/backup", 600s},
};

std::chrono::seconds call_limit(std::string_view path, std::chrono::seconds usual) {
    for (const auto& [start, limit] : kSlowRoutes)
        if (path.starts_with(start)) return limit;
    return usual;
}

// Opening the log here tells its failure apart from that of the program. Gives where the next server's lines begin.
std::streamoff open_log(const std::filesystem::path& log) {
    const Descriptor file(::open(log.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0666));
    if (!file) throw Error(std::strerror(errno));
    return ::lseek(file.number(), 0, SEEK_END);
}

// The server has a session of its own, so that Ctrl-C reaches the application alone, which then stops it in order.
Child spawn_server(const std::filesystem::path& executable, Environment environment, const std::filesystem::path& log,
                   const std::optional<std::string>& key) {
    if (key) environment["TAVRO_KEY_STDIN"] = "1";
    const char* failure = "cannot start the core";
    try {
        Child child({.arguments = {executable},
                     .environment = std::move(environment),
                     .pipe_input = key.has_value(),
                     .log = log,
                     .own_session = true,
                     .pipe_word = true});
        failure = "cannot hand the key to the core";
        if (key) child.hand_over(*key + "\n");
        return child;
    } catch (const Error& error) {
        throw Error(fmt::format("{}: {}", failure, error.what()));
    }
}

// Approval links, and the redirect addresses that people register at services, name the port. So the server has the
// same one at every start, for as long as no other program takes it.
std::uint16_t kept_port(const std::filesystem::path& file) {
    const auto last = parse_integer(trim(read_if_present(file).value_or(""))).value_or(0);
    const auto port = net::unused_port(std::in_range<std::uint16_t>(last) ? static_cast<std::uint16_t>(last) : 0);
    if (port != last) succeeds([&] { write_file(file, std::to_string(port)); });
    return port;
}

std::string end_of_file(const std::filesystem::path& file, std::streamoff start) {
    std::ifstream source(file, std::ios::binary | std::ios::ate);
    source.seekg(std::max<std::streamoff>(start, source.tellg() - kTailBytes));
    std::string bytes(kTailBytes, '\0');
    source.read(bytes.data(), kTailBytes);
    bytes.resize(static_cast<std::size_t>(source.gcount()));
    return bytes;
}

}  // namespace

Engine::Engine(std::filesystem::path app_folder, std::optional<std::filesystem::path> executable, EngineLimits limits)
    : folder_(std::move(app_folder)),
      executable_(std::move(executable)),
      limits_(limits),
      last_error_(executable_ ? "" : kNotBundled) {
    remove_if_present(core_json());
}

std::stop_token Engine::next_stop() {
    const std::lock_guard lock(mutex_);
    return next_stop_.get_token();
}

void Engine::start(const Settings& settings, const std::optional<std::string>& key, const std::stop_token& asked) {
    if (!executable_) throw Error(kNotBundled);
    const std::lock_guard turn(turn_);
    if (asked.stop_requested()) throw Error(kNotRunning);
    end_server(kStopGrace);
    try {
        run_server(settings, key, asked);
    } catch (const Error& error) {
        if (asked.stop_requested()) throw Error(kNotRunning);
        const std::lock_guard lock(mutex_);
        last_error_ = error.what();
        throw;
    }
}

void Engine::run_server(const Settings& settings, const std::optional<std::string>& key, const std::stop_token& asked) {
    create_folder(folder_);
    const auto port = kept_port(folder_ / "port");
    const auto token = random_hex(kTokenBytes);
    const auto log_start = open_log(log_file());
    auto environment = server_environment(settings, port, token, kept_random_hex(folder_ / "admin.token", kTokenBytes));
    auto child = spawn_server(*executable_, std::move(environment), log_file(), key);
    {
        const std::lock_guard lock(mutex_);
        server_.emplace(Server{std::move(child), port, token, asked});
        log_start_ = log_start;
        workspace_ = settings.workspace;
        last_error_.clear();
    }
    if (!comes_up(asked)) {
        const auto tail = log_tail();
        end_server(asked.stop_requested() ? 0ms : kStopGrace);
        throw Error(tail.empty() ? "the core did not start in time" : kStopped + tail);
    }
    publish(json_text({{"port", port}, {"token", token}, {"workspace", settings.workspace}}));
}

// Another user's process may have taken the port meanwhile, and must not get the token. So nothing is sent there until
// the child itself says that it listens, with an empty line. A child that says what it is doing gets on, however long
// it takes: it may wait for the keyring's password, or bring large data up to date.
bool Engine::comes_up(const std::stop_token& asked) {
    auto deadline = deadline_after(limits_.start);
    do {
        const std::lock_guard lock(mutex_);
        if (server_->child.wait_for(0ms)) return false;
        for (auto& word : server_->child.new_words()) {
            if (word.empty()) return !asked.stop_requested();
            server_->work = std::move(word);
            deadline = deadline_after(limits_.start);
        }
    } while (std::chrono::steady_clock::now() < deadline && sleep_for(asked, kStartPause));
    return false;
}

// The file is written under the lock, so that whoever sees the server running also finds the file.
void Engine::publish(std::string_view connection) {
    const std::lock_guard lock(mutex_);
    server_->starting = false;
    write_file(core_json(), connection);
}

void Engine::abandon_starts() {
    const std::lock_guard lock(mutex_);
    next_stop_.request_stop();
    if (!closed_) next_stop_ = {};
}

void Engine::stop() {
    abandon_starts();
    const std::lock_guard turn(turn_);
    {
        // A start that was asked for after this stop may have had its turn first.
        const std::lock_guard lock(mutex_);
        if (server_ && server_->asked.stop_possible() && !server_->asked.stop_requested()) return;
    }
    end_server(kStopGrace);
}

void Engine::close() {
    {
        const std::lock_guard lock(mutex_);
        closed_ = true;
    }
    stop();
    const std::lock_guard none_runs(subcommands_);
}

void Engine::end_server(std::chrono::milliseconds grace) {
    std::unique_lock lock(mutex_);
    auto server = std::move(server_);
    server_.reset();
    lock.unlock();
    remove_if_present(core_json());
    if (!server) return;
    // A child that is still there after the wait is killed by its destructor.
    server->child.terminate();
    server->child.wait_for(grace);
    // A server that did not start may have left the keychain's tool waiting for a password. Later that tool would store
    // this server's new key over the key of the next one.
    if (server->starting) ::kill(-server->child.pid(), SIGKILL);
}

void Engine::notice_exit() {
    if (!server_ || server_->starting || !server_->child.wait_for(0ms)) return;
    server_.reset();
    last_error_ = kStopped + log_tail();
    // The readers of this file would send the token, and data, to the port's next owner.
    remove_if_present(core_json());
}

std::string Engine::log_tail() const {
    auto text = replace_all(clean_utf8(end_of_file(log_file(), log_start_)), "\r\n", "\n");
    if (text.ends_with('\n')) text.pop_back();
    auto lines = split(text, '\n');
    if (lines.size() > kTailLines) lines.erase(lines.begin(), lines.end() - kTailLines);
    return join(lines, "\n");
}

Refusal::Refusal(std::uint16_t status, Json answer)
    : Error(JsonView(answer).maybe_text("error").value_or(fmt::format("the core answered HTTP {}", status))),
      status(status),
      answer(std::move(answer)) {}

EngineStatus Engine::status() {
    std::unique_lock lock(mutex_);
    notice_exit();
    EngineStatus status{
        .available = available(), .workspace = workspace_, .detail = last_error_, .left_to_person = left_to_person_};
    if (server_) status.port = server_->port;
    if (server_ && server_->starting) status.work = server_->work;
    if (!server_ || server_->starting) return status;
    lock.unlock();

    if (const auto answer = loopback::health(*status.port, kStatusProbeLimit)) {
        status.running = true;
        status.version = JsonView(*answer).maybe_text("version");
        status.encrypted = JsonView(*answer).maybe_flag("encrypted_at_rest");
    }
    return status;
}

bool Engine::while_stopped(const std::function<void()>& step) {
    const std::lock_guard turn(turn_);
    {
        const std::lock_guard lock(mutex_);
        notice_exit();
        if (server_) return false;
    }
    step();
    return true;
}

Json Engine::local(std::string_view method, std::string_view path, const std::optional<Json>& body) {
    std::unique_lock lock(mutex_);
    notice_exit();
    // Until the child has said that it listens, the port may be another process's.
    if (!server_ || server_->starting) throw Error(last_error_.empty() ? kNotRunning : last_error_);
    const auto port = server_->port;
    const auto token = server_->token;
    lock.unlock();

    auto answer = loopback::http_json({port, method, path, token, body, call_limit(path, limits_.call)});
    if (answer.status < 400) return std::move(answer.value);
    throw Refusal(answer.status, std::move(answer.value));
}

Json Engine::account(std::string_view action) {
    if (action != "login" && action != "status" && action != "logout") throw Error("unknown account action");
    return local(action == "status" ? "GET" : "POST", fmt::format("/local/{}", action));
}

std::optional<Child::Collected> Engine::run_subcommand(std::vector<std::string> arguments,
                                                       const std::stop_token& cancel) {
    if (!executable_) throw Error(kNotBundled);
    const std::shared_lock running(subcommands_);
    if (cancel.stop_requested()) return std::nullopt;
    arguments.insert(arguments.begin(), *executable_);
    std::optional<Child> child(std::in_place, Child::Options{.arguments = std::move(arguments),
                                                             .environment = subcommand_environment(),
                                                             .pipe_output = true,
                                                             .pipe_errors = true,
                                                             .pipe_word = true});
    const auto leave_to_person = [&](const std::string& address) {
        const std::lock_guard lock(mutex_);
        left_to_person_ = address;
    };
    auto collected = child->collect(cancel, leave_to_person);
    leave_to_person("");
    child.reset();
    // A program that was stopped while it waited for the person has left its page for the browser.
    if (!collected) BrowserPage::remove_abandoned();
    return collected;
}

}  // namespace tavro::desktop
