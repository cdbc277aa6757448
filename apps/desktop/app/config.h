#pragma once

#include <string>

namespace tavro::desktop {

// What is fixed when the application is built.
struct Config {
    std::string version;
    std::string update_feed;
    std::string update_key;
    // The hosted MCP endpoint that cloud workspaces use.
    std::string connector_url;
    std::string support_address;

    // A build whose update key is blank never updates itself.
    bool has_updater() const;
};

Config build_config();

}  // namespace tavro::desktop
