#pragma once

#include <string_view>

// Where the vendor's services are, unless a setting says otherwise. The names are reserved ones that never resolve:
// whoever runs the services puts the real addresses here. None ends in a slash. The online page cannot include this
// file: apps/desktop/ui/bridge.js repeats three of them, and a test fails when they differ.
namespace tavro::vendor {

// Sign-in, key shares, workspaces, the relay, and the way back from sign-ins to remote MCP servers.
inline constexpr std::string_view kAccountService = "https://account.tavro.example";
inline constexpr std::string_view kCatalogService = "https://catalog.tavro.example";
inline constexpr std::string_view kConnectorRegistry = "https://registry.tavro.example";
inline constexpr std::string_view kUpdateService = "https://updates.tavro.example";
// The MCP endpoint of cloud workspaces.
inline constexpr std::string_view kHostedMcp = "https://mcp.tavro.example/mcp";
inline constexpr std::string_view kWebSite = "https://www.tavro.example";
inline constexpr std::string_view kSupportAddress = "support@tavro.example";

// The companion's identifier in the browser's extension store: 32 letters from a to p.
inline constexpr std::string_view kExtensionId = "abcdefghijklmnopabcdefghijklmnop";

}  // namespace tavro::vendor
