#include "api/overviews.h"

#include "api/workspaces.h"
#include "console/demo.h"
#include "console/overview.h"

namespace tavro::api {

namespace {

constexpr int kListedFeedback = 200;

Json data_part(const RouteCall& call, Store& store) {
    return console_data(call.reader(store), call.server.daily_backups, call.query("part"),
                        net::query_value(call.request.query, "table"));
}

}  // namespace

Answer admin_overview(RouteCall& call) {
    const auto reader = call.reader(*call.store);
    const auto& backups = call.server.daily_backups;
    return call.requester.manages() ? console_admin_overview(reader, backups) : console_summary(reader, backups);
}

Answer local_overview(RouteCall& call) {
    return console_overview(call.reader(local_store(call, call.query("workspace"))), call.server.daily_backups);
}

Answer admin_data(RouteCall& call) { return data_part(call, *call.store); }

Answer local_data(RouteCall& call) { return data_part(call, local_store(call, call.query("workspace"))); }

Answer site_icon(RouteCall& call) {
    const auto icon = call.server.site_icons.favicon_for_domain(call.query("host"));
    return Json{{"icon", icon ? Json(*icon) : Json()}};
}

Answer feedback_list(RouteCall& call) {
    return Json{{"feedback", newest_feedback(call.reader(*call.store), kListedFeedback)}};
}

Answer admin_demo_load(RouteCall& call) { return console_demo_data(*call.store); }

}  // namespace tavro::api
