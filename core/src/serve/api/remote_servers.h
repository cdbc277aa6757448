#pragma once

#include "api/route.h"

// The routes by which a person finds, connects, reviews and disconnects the remote MCP servers of a workspace.
namespace tavro::api {

Answer mcp_catalog(RouteCall& call);
Answer mcp_probe(RouteCall& call);
Answer local_mcp_probe(AdministratorCall& call);
Answer mcp_review(WorkspaceCall& call);
Answer mcp_disconnect(WorkspaceCall& call);
Answer mcp_connections(WorkspaceCall& call);
// In the window these two also reach the servers that the default workspace has, which the window never lists: a person
// connected them before each workspace had its own.
Answer local_mcp_disconnect(AdministratorCall& call);
Answer local_mcp_connections(AdministratorCall& call);
Answer mcp_sign_in_start(AdministratorCall& call);
// A browser brings no token: the `state` of the query is the only key.
Answer mcp_sign_in_callback(ServerCall& call);
// "tools", "bring_in", or "keep", which stores a server that needs no sign-in through the browser.
Answer mcp_action(AdministratorCall& call);

}  // namespace tavro::api
