#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/process.h"
#include "hub/companion_folder.h"
#include "link/browser.h"
#include "net/public_address.h"
#include "provider/providers.h"
#include "remote_mcp/catalog.h"
#include "remote_mcp/sign_in.h"
#include "telemetry/telemetry.h"

namespace tavro {

// What a server is told at its start. docs/settings.md lists the variables; a test fills the members. The master key
// and the tokens are no part of it, so that whoever holds the settings holds no secret of a person.
struct Settings {
    // Without variables, every member has its default. A variable whose value makes no sense counts as missing.
    explicit Settings(const Environment& variables = {});

    std::filesystem::path data_dir;
    std::string workspace;  // the default one
    bool local;             // a server for the person at this machine
    bool key_on_input;      // the master key is the first line of standard input
    std::string address, port;
    std::string public_base_url;  // under which people reach the server
    std::vector<std::string> default_rights;
    std::optional<bool> require_why;  // absent: the analytics project's flag decides
    pid_t parent;                     // the desktop application's process; 0 when another program started this server
    int ready_descriptor;             // is told once the server listens; -1 for none
    std::string log_level;
    std::vector<std::string> misread;  // a text for each variable whose value does not hold as it is written

    net::LocalAddresses local_addresses;
    ConnectorSettings connectors;
    std::chrono::milliseconds writeback_tick;
    std::chrono::milliseconds builder_wait;  // for the person, in one call

    std::string home;
    OpenCommand open;
    CompanionFolders companion;

    std::string account_service, relay, connector_registry;
    McpCatalogSource mcp_catalog;
    SignInAddresses mcp_sign_in;
    std::optional<TelemetryProject> telemetry;
    std::string extension_registry;  // of a test
};

}  // namespace tavro
