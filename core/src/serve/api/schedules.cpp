#include "api/schedules.h"

#include "api/decision.h"
#include "connectors/schedules.h"

namespace tavro::api {

Answer schedule_switch(RouteCall& call) {
    return schedule_set(*call.store, call.path[0], call.path[1], call.body.flag("enabled"), decided_by(call));
}

}  // namespace tavro::api
