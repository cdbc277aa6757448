#pragma once

#include "api/route.h"

// Interface actions that the console and the desktop application report.
namespace tavro::api {

Answer track_console(RouteCall& call);
Answer track_app(RouteCall& call);

}  // namespace tavro::api
