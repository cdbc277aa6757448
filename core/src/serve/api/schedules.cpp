#include "api/schedules.h"

#include "api/decision.h"
#include "connections/schedules.h"

namespace tavro::api {

Answer schedule_switch(WorkspaceCall& call) {
    return schedule_set(decider(call), {.connector = call.path[0],
                                        .stream = call.path[1],
                                        .enable = call.body.flag("enabled"),
                                        .version = call.body.json("version")});
}

}  // namespace tavro::api
