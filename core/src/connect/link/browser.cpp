#include "link/browser.h"

#include "base/error.h"
#include "base/process.h"

namespace tavro {

namespace {

constexpr std::string_view kSecretVariables[] = {"TAVRO_MASTER_KEY", "CORE_SERVICE_TOKEN", "CORE_ADMIN_TOKEN",
                                                 "CORE_PROVISION_TOKEN", "TAVRO_POSTHOG_KEY"};

Environment browser_environment() {
    auto environment = own_environment();
    for (const auto name : kSecretVariables) environment.erase(std::string(name));
    // Without a screen, `xdg-open` would take a text browser that nobody sees, and report success.
    if (auto& named = environment["BROWSER"]; named.empty() && !has_screen(environment)) named = "false";
    return environment;
}

std::optional<std::string> start_opener(const std::vector<std::string>& command,
                                        const std::function<void(int status)>& ended) {
    try {
        start_detached(command, browser_environment(), ended);
        return std::nullopt;
    } catch (const Error& error) {
        return error.what();
    }
}

}  // namespace

std::optional<std::string> OpenCommand::start(const std::vector<std::string>& arguments) const {
    std::vector<std::string> command = {program};
    command.insert(command.end(), arguments.begin(), arguments.end());
    return start_opener(command, [](int) {});
}

void OpenCommand::show(const BrowserPage& page, const LeftToPerson& left) const {
    const auto ended = [left, address = page.address()](int status) { left(status == 0 ? "" : address); };
    if (start_opener(page.command(program, browser_environment()), ended)) left(page.address());
}

}  // namespace tavro
