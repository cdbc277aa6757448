#include "api/overviews.h"

#include "api/workspaces.h"
#include "console/demo.h"
#include "console/overview.h"

namespace tavro::api {

namespace {

constexpr int kListedFeedback = 200;

Json data_part(const RouteCall& call, Store& store) {
    return console_data(store, call.query("part"), net::query_value(call.request.query, "table"));
}

}  // namespace

Answer admin_overview(RouteCall& call) {
    if (call.requester.manages()) return console_admin_overview(*call.store);
    return console_summary({*call.store, *call.requester.person});
}

Answer local_overview(RouteCall& call) { return console_overview(local_store(call, call.query("workspace"))); }

Answer admin_data(RouteCall& call) { return data_part(call, *call.store); }

Answer local_data(RouteCall& call) { return data_part(call, local_store(call, call.query("workspace"))); }

Answer site_icon(RouteCall& call) {
    const auto icon = call.server.site_icons.favicon_for_domain(call.query("host"));
    return Json{{"icon", icon ? Json(*icon) : Json()}};
}

Answer feedback_list(RouteCall& call) {
    auto entries = newest_feedback(*store_reader(*call.store), kListedFeedback);
    return Json{{"feedback", std::move(entries)}};
}

Answer admin_demo_load(RouteCall& call) { return console_demo_data(*call.store); }

}  // namespace tavro::api
