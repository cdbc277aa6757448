#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/process.h"
#include "net/client.h"
#include "support/space.h"

// The desktop application as a process, in a person's session of its own:
//
//   DesktopSession session;
//   StandInProcess vendor;
//   Driver app(session.environment({{"TAVRO_GATEWAY_AUTH", vendor.url()}}));
//   app.wait_until_running();
//   app.sign_in();
namespace tavro::test {

// A home folder, a private bus with a real keyring, and the tools of support/desktop/bin in front of PATH.
class DesktopSession {
  public:
    DesktopSession();
    ~DesktopSession();

    // The given variables add to those of the session or replace them.
    Environment environment(Environment more = {}) const;
    const std::filesystem::path& home() const { return home_.path(); }
    std::filesystem::path app_folder() const { return home() / "Library/Application Support/Tavro"; }

    // What `xdg-open` was given so far.
    std::vector<std::string> opened() const;
    // While it is held, the browser does not follow the addresses that it is given.
    void hold_browser(bool held) const;

    // An item of the keyring, read past any fault.
    std::optional<std::string> item(const std::string& service, const std::string& account = "master-key") const;
    // Stores a master key as a person does who puts their copy back.
    void put_key(const std::string& key) const;
    // From now on this shell code runs before each call of `secret-tool`, with that call's arguments.
    void keyring_fault(const std::string& code) const { write_file(home() / "keyring-fault", code); }
    // For good: nothing is there to ask for the password.
    void lock_keyring() const;

  private:
    ProcessResult run(std::vector<std::string> arguments, std::string_view input = {}) const;

    TempFolder home_;
    Child keyring_;
    std::string bus_;
};

// tavro-desktop-driver. It is stopped with SIGTERM when this goes.
class Driver {
  public:
    // The command is the program, by default that of this build, and its arguments. Returns when it listens.
    explicit Driver(const Environment& environment, std::vector<std::string> command = {});
    ~Driver() { stop(); }

    // Gives the command's reply and throws its refusal as an Error. Several threads may call it at once.
    Json invoke(const std::string& name, const Json& arguments = Json::object());
    // The text that the command is refused with; empty when it succeeds.
    std::string refusal(const std::string& name, const Json& arguments = Json::object());
    Json state() { return invoke("get_state"); }
    // Asks for the state until the condition holds and gives that state. Fails after kPatience.
    Json wait_for_state(const std::function<bool(Json& state)>& condition);
    Json wait_until_running();
    // Signs in at the account service and waits until the relay is connected.
    void sign_in();

    Json tray();
    // The text of one entry of the tray's menu.
    std::string tray_text(const std::string& id);
    void choose(const std::string& id) { send("POST", "/tray/" + id); }

    net::Response send(const std::string& method, const std::string& path, const std::string& body = {});
    // The address that it printed last; a restart prints a new one.
    std::string url() const;
    int port() const { return std::stoi(url().substr(url().rfind(':') + 1)); }
    // What it wrote on standard output and standard error.
    std::string output() const { return read_file(folder_.path() / "output.log"); }

    Child& process() { return child_; }
    // Sends SIGTERM and gives the exit status.
    int stop();

  private:
    TempFolder folder_;
    Child child_;
    net::HttpClient client_;
};

}  // namespace tavro::test
