#pragma once

#include "api/route.h"

// The data behind the console and the desktop window. The local routes find their workspace by the slug in `workspace`.
namespace tavro::api {

Answer admin_overview(RouteCall& call);
Answer local_overview(RouteCall& call);

Answer admin_data(RouteCall& call);
Answer local_data(RouteCall& call);

Answer site_icon(RouteCall& call);
Answer feedback_list(RouteCall& call);
Answer admin_demo_load(RouteCall& call);

}  // namespace tavro::api
