/*
 * Runs a private keyring and the application's driver as child processes and talks to them for a
 * test. Both write to log files, and their start is noticed by polling these: the keyring's first
 * line is the bus address, and the driver prints the address where it listens. The session's
 * environment() hands the bus and the home folder to the driver, so the session must outlive it.
 * Commands then go over HTTP, and wait_for_state() polls for what comes about later.
 */
#include "support/desktop.h"

#include "base/text.h"
#include "support/eventually.h"
#include "support/programs.h"

namespace tavro::test {

namespace {

// The lines that are complete; none while the file is missing.
std::vector<std::string> lines_of(const std::filesystem::path& file) {
    auto lines = split(std::filesystem::exists(file) ? read_file(file) : "", '\n');
    // What follows the last newline may be half written: "a\nb" gives only "a", and so does "a\n".
    if (!lines.empty()) lines.pop_back();
    return lines;
}

}  // namespace

DesktopSession::DesktopSession()
    : keyring_({.arguments = {source_file("tests/support/desktop/keyring"), home()},
                .pipe_input = true,
                .log = home() / "keyring.log"}) {
    const auto log = home() / "keyring.log";
    // Any complete line ends the wait, so a first line that is an error message fails at once,
    // with the log in the exception.
    if (!eventually([&] { return !lines_of(log).empty(); }) || !lines_of(log).front().starts_with("unix:"))
        throw Error("the keyring did not start: " + read_file(log));
    bus_ = lines_of(log).front();
}

// The members go after this body, so the keyring has ended before home_ does.
DesktopSession::~DesktopSession() {
    keyring_.exchange("");
    keyring_.wait();
}

Environment DesktopSession::environment(Environment more) const {
    // insert() leaves a name that is already there, so the caller's variables win.
    more.insert({{"HOME", home()},
                 {"PATH", source_file("tests/support/desktop/bin") + ":/usr/bin:/bin"},
                 {"XDG_RUNTIME_DIR", home()},
                 {"DBUS_SESSION_BUS_ADDRESS", bus_}});
    return more;
}

std::vector<std::string> DesktopSession::opened() const { return lines_of(home() / "opened"); }

void DesktopSession::hold_browser(bool held) const {
    const auto mark = home() / "browser-held";
    if (held) return write_file(mark, "");
    std::filesystem::remove(mark);
}

ProcessResult DesktopSession::run(std::vector<std::string> arguments, std::string_view input) const {
    Child child(
        {.arguments = std::move(arguments), .environment = environment(), .pipe_input = true, .pipe_output = true});
    auto output = child.exchange(input);
    return {child.wait(), std::move(output)};
}

std::optional<std::string> DesktopSession::item(const std::string& service, const std::string& account) const {
    const auto found = run({"/usr/bin/secret-tool", "lookup", "service", service, "account", account});
    return found.status == 0 ? std::optional(found.output) : std::nullopt;
}

// The key goes in on standard input, where secret-tool reads it, and so stays out of the argument
// list.
void DesktopSession::put_key(const std::string& key) const {
    const auto stored =
        run({"/usr/bin/secret-tool", "store", "--label=Tavro", "service", "tavro-data", "account", "master-key"}, key);
    if (stored.status != 0) throw Error("the keyring did not take the key");
}

void DesktopSession::lock_keyring() const {
    const auto locked =
        run({"dbus-send", "--session", "--print-reply", "--dest=org.freedesktop.secrets", "/org/freedesktop/secrets",
             "org.freedesktop.Secret.Service.Lock", "array:objpath:/org/freedesktop/secrets/collection/login"});
    if (locked.status != 0) throw Error("the keyring was not locked");
}

Driver::Driver(const Environment& environment, std::vector<std::string> command)
    : child_({.arguments = command.empty() ? std::vector{built_file("tavro-desktop-driver")} : std::move(command),
              .environment = environment,
              .log = folder_.path() / "output.log"}) {
    // A child that has exited ends the wait too; the second look at url() tells that from a start.
    if (!eventually([&] { return !url().empty() || child_.wait_for({}); }) || url().empty())
        throw Error("the driver did not start: " + output());
}

std::string Driver::url() const {
    std::string address;
    // There is no break because after a restart the older address comes first in the log.
    for (const auto& line : lines_of(folder_.path() / "output.log"))
        if (line.starts_with("http://127.0.0.1:")) address = line;
    return address;
}

net::Response Driver::send(const std::string& method, const std::string& path, const std::string& body) {
    return client_.send({.method = method, .url = url() + path, .body = body, .timeout = kPatience});
}

Json Driver::invoke(const std::string& name, const Json& arguments) {
    const auto response = send("POST", "/invoke/" + name, json_text(arguments));
    // Parsed before the status is checked, since a refusal is JSON as well, with its text in
    // "error". Only a body that is not JSON is reported by its status.
    const auto reply = parse_json(response.body);
    if (!reply) throw Error("the driver answered HTTP " + std::to_string(response.status));
    if (response.status != 200) throw Error(reply->at("error").get<std::string>());
    return *reply;
}

std::string Driver::refusal(const std::string& name, const Json& arguments) {
    return error_of([&] { invoke(name, arguments); });
}

Json Driver::wait_for_state(const std::function<bool(Json&)>& condition) {
    Json last;
    // The condition works on last itself, so the exception can show the state of the final try.
    if (!eventually([&] { return condition(last = state()); })) throw Error("the state stayed " + json_text(last));
    return last;
}

Json Driver::wait_until_running() {
    return wait_for_state([](Json& state) { return state["engine"]["running"] == true; });
}

void Driver::sign_in() {
    invoke("account_login");
    wait_for_state([](Json& state) { return member(state["account"], "relay") == "connected"; });
}

Json Driver::tray() { return parse_json(send("GET", "/tray").body).value(); }

std::string Driver::tray_text(const std::string& id) {
    const auto shown = tray();
    for (const auto& entry : shown.at("items"))
        if (entry.at("id") == id) return entry.at("text");
    throw Error("the tray has no entry " + id);
}

int Driver::stop() {
    child_.terminate();
    return child_.wait();
}

}  // namespace tavro::test
