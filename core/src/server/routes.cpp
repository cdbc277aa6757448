/*
 * Builds the server's table of HTTP routes. Each row pairs a method and a path pattern with an
 * access rule and a handler and, where the defaults do not fit, with options for the body, the
 * workspace or the way a failure is answered. The rows stand in groups by access rule: open,
 * admin, provision and local. One handler may serve two groups, as workspace_provision does for an
 * admin path and a provision path.
 */
#include "server/routes.h"

#include "api/people.h"
#include "api/tracking.h"
#include "api/uploads.h"
#include "api/workspaces.h"

namespace tavro {

// The options are designated initialisers, so a row must name them in the order in which their
// struct declares them, or it does not compile.
std::vector<Route> all_routes() {
    using namespace api;
    using enum Body;
    using enum Failure;
    // clang-format off
    return {
        {"GET", "/health", kOpen, health, {.in_place = true}},
        {"GET", "/upload/{ws}/{token}", kOpen, upload_page},
        {"PUT", "/upload/{ws}/{token}", kOpen, upload_put, {.body = bytes, .body_limit = 30 * 1024 * 1024}},

        {"GET", "/admin/people", admin(1, "people"), people_list, {.in_workspace = true, .failure = bare}},
        {"PUT", "/admin/people/{email}", audited_admin(2, "people_set"), person_save, {.in_workspace = true, .body = json}},
        {"DELETE", "/admin/people/{email}", audited_admin(2, "people_remove"), person_remove, {.in_workspace = true, .failure = bare}},
        {"GET", "/admin/workspaces", admin(2, "workspaces"), workspace_list},
        {"PUT", "/admin/workspaces/{name}", audited_admin(2, "provision"), workspace_provision, {.body = json}},
        {"POST", "/admin/backup", audited_admin(2, "backup"), workspace_backup, {.in_workspace = true, .failure = server_error}},
        {"POST", "/admin/track", admin(0, "track"), track_console, {.body = json}},

        {"PUT", "/provision/{name}", kProvision, workspace_provision, {.body = json}},
        {"PUT", "/provision/{name}/people/{email}", kProvision, provisioned_person_save, {.body = json}},
        {"DELETE", "/provision/{name}/people/{email}", kProvision, provisioned_person_remove, {.body = json}},

        {"POST", "/local/spaces", kLocal, local_space_create, {.body = json}},
        {"POST", "/local/backup", kLocal, default_workspace_backup, {.failure = server_error}},
        {"POST", "/local/track", kLocal, track_app, {.body = json}},
    };
    // clang-format on
}

}  // namespace tavro
