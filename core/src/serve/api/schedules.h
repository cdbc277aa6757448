/*
 * Declares the handler that switches a stream's schedule on or off.
 */
#pragma once

#include "api/route.h"

namespace tavro::api {

Answer schedule_switch(WorkspaceCall& call);

}  // namespace tavro::api
