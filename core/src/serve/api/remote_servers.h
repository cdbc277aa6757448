#pragma once

#include "api/route.h"

// The routes by which a person finds, connects, reviews and disconnects remote MCP servers. All of them work in the
// default workspace.
namespace tavro::api {

Answer mcp_catalog(RouteCall& call);
Answer mcp_probe(RouteCall& call);
Answer local_mcp_probe(ServerCall& call);
Answer mcp_review(WorkspaceCall& call);
Answer mcp_disconnect(WorkspaceCall& call);
Answer mcp_connections(WorkspaceCall& call);
Answer mcp_sign_in_start(ServerCall& call);
// A browser brings no token: the `state` of the query is the only key.
Answer mcp_sign_in_callback(ServerCall& call);
// "tools", "bring_in", or "keep", which stores a server that needs no sign-in through the browser.
Answer mcp_action(ServerCall& call);

}  // namespace tavro::api
