#pragma once

#include "api/route.h"

// The data behind the console and the desktop window. The local routes find their workspace by the slug in `workspace`.
namespace tavro::api {

Answer admin_overview(WorkspaceCall& call);
Answer local_overview(WorkspaceCall& call);

Answer data_part(WorkspaceCall& call);

Answer site_icon(RouteCall& call);
// The calls of people under access policies that only read are so many that nobody would find a change among them.
Answer activity_page(WorkspaceCall& call, Json reading_tools);
Answer feedback_list(WorkspaceCall& call);
Answer admin_demo_load(WorkspaceCall& call);

}  // namespace tavro::api
