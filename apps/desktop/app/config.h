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
    // Null in a release, which carries its MCP bundle. See bundle_packing.h.
    bool (*pack_bundle)(const std::filesystem::path& program, const std::filesystem::path& target) = nullptr;

    // A build whose update key is blank never updates itself.
    bool has_updater() const;
};

Config build_config();

// Replaces this process by a new run of the program's file, with the arguments that `main` got.
[[noreturn]] void restart_program(const Config& config, char** arguments);

}  // namespace tavro::desktop
