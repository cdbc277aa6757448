/*
 * Gathers the values fixed at build time, with the vendor's defaults for the ones left empty, and
 * replaces the process by a new run of its program.
 */
#include "app/config.h"

#include <fmt/format.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "app/build_settings.h"
#include "base/error.h"
#include "base/text.h"
#include "base/vendor.h"
#include "core/paths.h"

namespace tavro::desktop {

namespace {

std::string setting_or(std::string_view setting, std::string_view fallback) {
    return std::string(setting.empty() ? fallback : setting);
}

}  // namespace

bool Config::has_updater() const { return !is_blank(update_key); }

Config build_config() {
    using namespace build_settings;
    // The update key has no fallback: a build without one keeps it empty, and `has_updater` then
    // answers false.
    return {.version = std::string(kVersion),
            .update_feed = setting_or(kUpdateFeed, fmt::format("{}/tavro-data/latest.json", vendor::kUpdateService)),
            .update_key = std::string(kUpdateKey),
            .connector_url = setting_or(kHostedMcp, vendor::kHostedMcp),
            .support_address = setting_or(kSupportAddress, vendor::kSupportAddress),
            .program = program_file()};
}

void restart_program(const Config& config, char** arguments) {
    // With no program noted the path is empty, which `execv` refuses, so the caller gets the Error
    // below.
    const auto program = config.program.value_or("");
    ::execv(program.c_str(), arguments);
    // A successful `execv` does not return, so this line is reached only on failure.
    throw Error(fmt::format("cannot restart {}: {}", program.string(), std::strerror(errno)));
}

}  // namespace tavro::desktop
