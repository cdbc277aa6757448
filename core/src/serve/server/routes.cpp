#include "server/routes.h"

#include "api/account.h"
#include "api/companion.h"
#include "api/connections.h"
#include "api/console_page.h"
#include "api/extensions.h"
#include "api/overviews.h"
#include "api/people.h"
#include "api/policies.h"
#include "api/remote_servers.h"
#include "api/schedules.h"
#include "api/scripts.h"
#include "api/teams.h"
#include "api/tracking.h"
#include "api/transfer.h"
#include "api/uploads.h"
#include "api/workspaces.h"
#include "api/writeback.h"
#include "net/answers.h"
#include "transfer/export.h"

namespace tavro {

namespace {

Answer answer_agent(const McpEndpoint& mcp, RouteCall& call) {
    if (call.request.method != "POST") return net::status_only(405);
    Sender sender{.workspace = request_workspace(call.server, call.request),
                  .identity = call.header("x-tavro-person"),
                  .client = client_label(call.header("x-tavro-client")),
                  .cancel = call.request.abandoned};
    if (sender.identity.empty() && call.server.settings.local) sender.identity = kLocalOwner;
    return mcp.answer(call.request.body, sender);
}

}  // namespace

std::vector<Route> all_routes(const McpEndpoint& mcp) {
    using namespace api;
    using enum Body;
    using enum Failure;
    // clang-format off
    return {
        {"GET", "/health", kOpen, health, {.in_place = true}},
        {"GET", "/console", kOpen, console_page, {.in_place = true}},
        {"GET", "/upload/{ws}/{token}", kOpen, upload_page},
        {"PUT", "/upload/{ws}/{token}", kOpen, upload_put, {.body = bytes, .body_limit = 30 * 1024 * 1024, .check_head = upload_check}},
        {"GET", "/oauth/callback", kOpen, oauth_callback},
        {"GET", "/oauth/mcp/callback", kOpen, mcp_sign_in_callback},
        {"GET", "/hub", kService, hub_connect, {.body = websocket}},
        {"*", "/mcp", kService, [&mcp](RouteCall& call) { return answer_agent(mcp, call); }},

        {"GET", "/admin/people", admin(1, "people"), people_list, {.in_workspace = true, .failure = bare}},
        {"PUT", "/admin/people/{email}", audited_admin(2, "people_set"), person_save, {.in_workspace = true, .body = json}},
        {"PATCH", "/admin/people/{email}", audited_admin(2, "people_set"), person_edit, {.in_workspace = true, .body = json}},
        {"DELETE", "/admin/people/{email}", audited_admin(2, "people_remove"), person_remove, {.in_workspace = true, .failure = bare}},
        {"GET", "/admin/teams", admin(0, "teams"), teams, {.in_workspace = true}},
        {"PUT", "/admin/teams/{team}", audited_admin(1, "team_set"), team_save, {.in_workspace = true, .body = json}},
        {"PATCH", "/admin/teams/{team}", audited_admin(1, "team_set"), team_edit, {.in_workspace = true, .body = json}},
        {"DELETE", "/admin/teams/{team}", audited_admin(1, "team_set"), team_remove, {.in_workspace = true, .body = json}},
        {"GET", "/admin/policies", admin(1, "policies"), policies, {.in_workspace = true}},
        {"GET", "/admin/policies/{name}", admin(1, "policy_review"), policy_review, {.in_workspace = true}},
        {"POST", "/admin/policies/{name}/{decision}", audited_admin(1, "policy_decide"), policy_decision, {.in_workspace = true, .body = json}},
        {"GET", "/admin/workspaces", admin(2, "workspaces"), workspace_list},
        {"PUT", "/admin/workspaces/{name}", audited_admin(2, "provision"), workspace_provision, {.body = json}},
        {"POST", "/admin/backup", audited_admin(2, "backup"), workspace_backup, {.in_workspace = true, .failure = server_error}},
        {"POST", "/admin/space/import", audited_admin(2, "space_import"), admin_space_import, {.in_workspace = true, .body = file, .body_limit = kLargestImport, .check_head = transfer_key_check}},
        {"GET", "/admin/overview", admin(0, "overview"), admin_overview, {.in_workspace = true, .failure = server_error}},
        {"GET", "/admin/ui/data", admin(1, "ui_data"), admin_data, {.in_workspace = true}},
        {"GET", "/admin/ui/favicon", admin(0, "ui_favicon"), site_icon},
        {"GET", "/admin/feedback", admin(1, "feedback"), feedback_list, {.in_workspace = true, .failure = bare}},
        {"POST", "/admin/demo", audited_admin(2, "demo"), admin_demo_load, {.in_workspace = true}},
        {"GET", "/admin/packs", admin(1, "packs"), pack_list, {.in_workspace = true}},
        {"PUT", "/admin/packs/{id}", audited_admin(1, "packs_set"), pack_switch, {.in_workspace = true, .body = json}},
        {"GET", "/admin/transforms", admin(1, "transforms"), transform_list, {.in_workspace = true}},
        {"PUT", "/admin/transforms/{name}", audited_admin(1, "transforms_set"), transform_switch, {.in_workspace = true, .body = json}},
        {"GET", "/admin/ui/connectors", admin(1, "ui_connectors"), connector_overview, {.in_workspace = true, .failure = server_error}},
        {"PUT", "/admin/connectors/{name}/secrets", audited_admin(1, "secrets"), secrets_save, {.in_workspace = true, .body = json}},
        {"POST", "/admin/connections", audited_admin(1, "connections"), connection_action, {.in_workspace = true, .body = json}},
        {"POST", "/admin/oauth/{connector}/start", audited_admin(2, "oauth_start"), oauth_start, {.in_workspace = true, .body = json}},
        {"PUT", "/admin/schedules/{connector}/{stream}", audited_admin(1, "schedule"), schedule_switch, {.in_workspace = true, .body = json}},
        {"GET", "/admin/writeback", admin(1, "writeback"), writeback_page, {.in_workspace = true}},
        {"PUT", "/admin/writeback/{connector}/{stream}", audited_admin(1, "writeback_set"), writeback_switch, {.in_workspace = true, .body = json}},
        {"POST", "/admin/outbox/{id:integer}/{action}", audited_admin(1, "outbox"), outbox_action, {.in_workspace = true, .body = json}},
        {"GET", "/admin/mcp/catalog", admin(0, "mcp_catalog"), mcp_catalog, {.failure = server_error}},
        {"POST", "/admin/mcp/probe", admin(1, "mcp_probe"), mcp_probe, {.body = json}},
        {"POST", "/admin/mcp/review", in_default(audited_admin(1, "mcp_review")), mcp_review, {.body = json}},
        {"POST", "/admin/mcp/disconnect", in_default(audited_admin(1, "mcp_disconnect")), mcp_disconnect, {.body = json}},
        {"GET", "/admin/mcp/connections", in_default(admin(0, "mcp_connections")), mcp_connections, {.failure = bare}},
        {"POST", "/admin/track", admin(0, "track"), track_console, {.body = json}},

        {"PUT", "/provision/{name}", kProvision, workspace_provision, {.body = json}},
        {"PUT", "/provision/{name}/people/{email}", kProvision, provisioned_person_save, {.body = json}},
        {"DELETE", "/provision/{name}/people/{email}", kProvision, provisioned_person_remove, {.body = json}},
        {"GET", "/provision/{name}/teams", kProvision, provisioned_teams},
        {"PUT", "/provision/{name}/teams/{team}", kProvision, provisioned_team_save, {.body = json}},
        {"DELETE", "/provision/{name}/teams/{team}", kProvision, provisioned_team_remove, {.body = json}},

        {"GET", "/local/status", kLocal, account_status},
        {"POST", "/local/login", kLocal, account_login, {.failure = server_error}},
        {"POST", "/local/logout", kLocal, account_logout, {.failure = server_error}},
        {"POST", "/local/vault", kLocal, account_vault, {.body = json}},
        {"POST", "/local/api", kLocal, account_workspaces, {.body = json}},
        {"POST", "/local/spaces", kLocal, local_space_create, {.body = json}},
        {"GET", "/local/extensions", kLocal, extension_list},
        {"POST", "/local/extensions/{id}/{action}", kLocal, extension_action},
        {"POST", "/local/backup", kLocal, default_workspace_backup, {.failure = server_error}},
        {"GET", "/local/overview", kLocal, local_overview, {.failure = server_error}},
        {"GET", "/local/data", kLocal, local_data},
        {"GET", "/local/favicon", kLocal, site_icon},
        {"GET", "/local/connectors", kLocal, local_connector_overview, {.failure = server_error}},
        {"POST", "/local/connectors/secrets", kLocal, local_secrets_save, {.body = json}},
        {"POST", "/local/companion", kLocal, companion_action, {.body = json}},
        {"POST", "/local/connections", kLocal, local_connection_action, {.body = json}},
        {"GET", "/local/mcp/catalog", kLocal, mcp_catalog, {.failure = server_error}},
        {"POST", "/local/mcp/probe", kLocal, local_mcp_probe, {.body = json}},
        {"POST", "/local/mcp/review", kLocal, mcp_review, {.body = json}},
        {"POST", "/local/mcp/disconnect", kLocal, mcp_disconnect, {.body = json}},
        {"GET", "/local/mcp/connections", kLocal, mcp_connections, {.failure = bare}},
        {"POST", "/local/mcp/oauth/start", kLocal, mcp_sign_in_start, {.body = json}},
        {"POST", "/local/mcp/{action}", kLocal, mcp_action, {.body = json}},
        {"POST", "/local/track", kLocal, track_app, {.body = json}},
    };
    // clang-format on
}

}  // namespace tavro
