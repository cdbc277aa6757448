#pragma once

#include "connectors/live_connectors.h"
#include "provider/pacing.h"
#include "remote_mcp/session.h"

namespace tavro {

// All that one server keeps in memory for its connectors. It must go before the stores and the client do, because a
// sign-in request that nobody waits for any more still uses both.
struct Providers {
    Providers(net::HttpClient& client, BrowserHub& hub) : http(client), connectors(hub) {}

    net::HttpClient& http;
    Pacing pacing;
    McpSessionCloser mcp_closer{http};
    LiveConnectors connectors;
};

}  // namespace tavro
