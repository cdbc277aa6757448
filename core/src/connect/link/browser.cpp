#include "link/browser.h"

#include "base/error.h"
#include "base/process.h"

namespace tavro {

namespace {

constexpr std::string_view kSecretVariables[] = {"TAVRO_MASTER_KEY", "CORE_SERVICE_TOKEN", "CORE_ADMIN_TOKEN",
                                                 "CORE_PROVISION_TOKEN", "TAVRO_POSTHOG_KEY"};

Environment environment_without_secrets() {
    auto environment = own_environment();
    for (const auto name : kSecretVariables) environment.erase(std::string(name));
    return environment;
}

std::optional<std::string> start_without_secrets(const std::vector<std::string>& command,
                                                 const std::function<void(int status)>& ended) {
    try {
        start_detached(command, environment_without_secrets(), ended);
        return std::nullopt;
    } catch (const Error& error) {
        return error.what();
    }
}

}  // namespace

std::optional<std::string> OpenCommand::start(const std::vector<std::string>& arguments) const {
    std::vector<std::string> command = {program};
    command.insert(command.end(), arguments.begin(), arguments.end());
    return start_without_secrets(command, [](int) {});
}

void OpenCommand::show(const BrowserPage& page, const LeftToPerson& left) const {
    const auto ended = [left, address = page.address()](int status) { left(status == 0 ? "" : address); };
    if (start_without_secrets(page.command(program, environment_without_secrets()), ended)) left(page.address());
}

}  // namespace tavro
