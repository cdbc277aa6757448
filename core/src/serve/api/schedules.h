#pragma once

#include "api/route.h"

namespace tavro::api {

Answer schedule_switch(RouteCall& call);

}  // namespace tavro::api
