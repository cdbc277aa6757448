#include "link/browser.h"

#include <algorithm>

#include "base/env.h"
#include "base/error.h"
#include "base/process.h"

extern char** environ;

namespace tavro {

namespace {

constexpr std::string_view kSecretVariables[] = {"TAVRO_MASTER_KEY", "CORE_SERVICE_TOKEN", "CORE_ADMIN_TOKEN",
                                                 "CORE_PROVISION_TOKEN", "TAVRO_POSTHOG_KEY"};

Environment environment_without_secrets() {
    Environment environment;
    for (char** entry = environ; *entry; ++entry) {
        const std::string_view setting = *entry;
        const auto sign = setting.find('=');
        if (sign == std::string_view::npos || std::ranges::count(kSecretVariables, setting.substr(0, sign))) continue;
        environment.emplace(setting.substr(0, sign), setting.substr(sign + 1));
    }
    return environment;
}

}  // namespace

bool start_open_command(const std::vector<std::string>& arguments) {
    std::vector<std::string> command = {env_or("TAVRO_OPEN_CMD", "open")};
    command.insert(command.end(), arguments.begin(), arguments.end());
    try {
        start_detached(command, environment_without_secrets());
        return true;
    } catch (const Error&) {
        return false;
    }
}

}  // namespace tavro
