#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace tavro::desktop {

// What is fixed when the application is built, or for good when it starts.
struct Config {
    std::string version;
    std::string update_feed;
    std::string update_key;
    // The hosted MCP endpoint that cloud workspaces use.
    std::string connector_url;
    std::string support_address;
    // The running program as noted at start-up: after an update the system names the replaced file instead.
    std::optional<std::filesystem::path> program;
    // Null in a release, which carries its MCP bundle.
    bool (*pack_bundle)(const std::filesystem::path& program, const std::filesystem::path& target) = nullptr;

    // A build whose update key is blank never updates itself.
    bool has_updater() const;
};

Config build_config();

// Packs the MCP bundle with the script of the checkout that the program lies in. False when it lies in none; fails when
// the script does.
//
// For development builds only. Above an installed program the search could find a stranger's script, so only the
// `main` of such a build may name this function: a release does not link it then.
bool pack_bundle_in_checkout(const std::filesystem::path& program, const std::filesystem::path& target);

// Replaces this process by a new run of the program's file, with the arguments that `main` got.
[[noreturn]] void restart_program(const Config& config, char** arguments);

}  // namespace tavro::desktop
