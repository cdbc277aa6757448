#pragma once

#include "base/memory_shares.h"
#include "provider/pacing.h"
#include "remote_mcp/session.h"
#include "sandbox/run.h"
#include "sign_in/live_connectors.h"

namespace tavro {

// What a server's settings say of its connectors.
struct ConnectorSettings {
    int attempts = 5;                            // of a reading request to a provider
    std::chrono::milliseconds first_delay{500};  // before the second of them
    std::chrono::seconds first_write_delay{5};   // before a write is sent a second time
    std::chrono::seconds computing_time{30};     // of a connector's code in one run
    std::chrono::seconds job_wait{40};           // how long a call waits for its run
    std::int64_t least_schedule_minutes = 5;
    bool belong_to_application = false;  // the desktop application starts the server, and sets nothing of all this
    // For one answer of a remote MCP server.
    std::chrono::milliseconds mcp_timeout{30'000};
    std::size_t mcp_max_bytes = 4'000'000;
};

// What the code of connectors may hold together.
inline constexpr std::int64_t kScriptMemory = std::int64_t{1} << 30;

// All that one server keeps in memory for its connectors. It must go before the stores and the client do, because a
// sign-in request that nobody waits for any more still uses both.
struct Providers {
    Providers(net::HttpClient& client, BrowserHub& hub, const ConnectorSettings& settings)
        : settings(settings),
          http(client),
          connectors(hub, {.addresses = {http.local_addresses(), !settings.belong_to_application},
                           .least_schedule_minutes = settings.least_schedule_minutes}) {}

    const ConnectorSettings& settings;
    net::HttpClient& http;
    Pacing pacing;
    McpSessionCloser mcp_closer{http};
    LiveConnectors connectors;
    MemoryShares script_memory{kScriptMemory, sandbox::kUsualMemoryLimit};
};

}  // namespace tavro
