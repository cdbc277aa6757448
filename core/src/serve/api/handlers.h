#pragma once

#include "api/route.h"

// The handlers of people's routes, by subject. server/routes.cpp says who reaches each. The local ones find their
// workspace by the slug in `workspace`.
namespace tavro::api {

// pages.cpp: the console as one document, joined by the build from console/page/, and what pages report of their use.
// The document holds no data, so it needs no token.
Answer console_page(RouteCall& call);
// Leads whoever opens the server's bare address to the console.
Answer console_link(RouteCall& call);
// The picture that agents' programs show beside the server's name.
Answer server_icon(RouteCall& call);
Answer track_console(RouteCall& call);
Answer track_app(RouteCall& call);

// uploads.cpp: one-time links through which a person sends a file to a workspace. The token in the path is the only
// credential.
Answer upload_page(ServerCall& call);
// Refuses a link that takes no file, before the file is received. Gives the person who asked for it.
std::string upload_check(ServerCall& call);
Answer upload_put(ServerCall& call);

// workspaces.cpp: workspaces as a whole.
Answer health(ServerCall& call);
Answer workspace_list(ServerCall& call);
Answer workspace_provision(ServerCall& call);
Answer local_space_create(ServerCall& call);
// Takes the workspace that the window shows from now on.
Answer local_space_shown(ServerCall& call);
Answer workspace_backup(AdministratorCall& call);
// Refuses a request without a well-formed key before its body is read: the file that `tavro-core export-space` wrote.
std::string transfer_key_check(ServerCall& call);
Answer admin_space_import(AdministratorCall& call);

// overviews.cpp: the data behind the console and the desktop window.
Answer admin_overview(WorkspaceCall& call);
Answer local_overview(WorkspaceCall& call);
Answer data_part(WorkspaceCall& call);
Answer site_icon(RouteCall& call);
// The calls of `reading_tools` are left out where only changes are asked for: those of people under access policies are
// so many that nobody would find a change among them.
Answer activity_page(WorkspaceCall& call, Json reading_tools);
Answer feedback_list(WorkspaceCall& call);

// people.cpp: the people and teams of a workspace, over the administration and the provisioning routes.
Answer person_save(AdministratorCall& call);
Answer person_edit(AdministratorCall& call);
Answer hidden_entries_check(AdministratorCall& call);
Answer person_remove(AdministratorCall& call);
Answer provisioned_person_save(ServerCall& call);
Answer provisioned_person_remove(ServerCall& call);
Answer team_preview(WorkspaceCall& call);
Answer team_save(WorkspaceCall& call);
Answer team_edit(WorkspaceCall& call);
Answer team_remove(WorkspaceCall& call);
Answer provisioned_teams(ServerCall& call);
Answer provisioned_team_save(ServerCall& call);
Answer provisioned_team_remove(ServerCall& call);

// decisions.cpp: what agents ask for, and a person reviews and decides.
Answer policy_review(WorkspaceCall& call);
Answer policy_decision(WorkspaceCall& call);
Answer schedule_switch(WorkspaceCall& call);
Answer pack_switch(WorkspaceCall& call);
Answer transform_switch(WorkspaceCall& call);
Answer writeback_switch(WorkspaceCall& call);
Answer outbox_action(WorkspaceCall& call);
Answer outbox_decision(WorkspaceCall& call);

// connections.cpp: how people give connectors their accounts.
Answer connector_overview(WorkspaceCall& call);
Answer secrets_save(WorkspaceCall& call);
Answer local_secrets_save(WorkspaceCall& call);
Answer connection_action(WorkspaceCall& call);
Answer oauth_start(WorkspaceCall& call);
// Answers a page for every outcome, because a person's browser calls it.
Answer oauth_callback(ServerCall& call);

// remote_servers.cpp: how a person finds, connects, reviews and disconnects the remote MCP servers of a workspace.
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

// companion.cpp: the extension in a person's browser, which calls by WebSocket.
Answer hub_connect(ServerCall& call);
// The desktop window's actions "prepare", "status", "lane" and "forget", for the local owner.
Answer companion_action(AdministratorCall& call);

// account.cpp: the desktop application's way to the person's account at the vendor, whose tokens it never holds. All of
// these need the guard kLocal, because only a local server has a link.
Answer account_status(ServerCall& call);
Answer account_login(ServerCall& call);
Answer account_logout(ServerCall& call);
// Stores, deletes or looks up the account's share of a vault's key.
Answer account_vault(ServerCall& call);
// Forwards one request about the account's workspaces.
Answer account_workspaces(ServerCall& call);

// extensions.cpp: the downloadable extensions, which all workspaces share.
Answer extension_list(ServerCall& call);
// "install", "cancel" or "remove". Answers the list, a moment later.
Answer extension_action(AdministratorCall& call);

}  // namespace tavro::api
