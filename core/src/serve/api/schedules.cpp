/*
 * Switches the schedule of one stream, named by the connector and stream in the path, and then
 * runs what is due in the caller's workspace.
 */
#include "api/schedules.h"

#include "api/decision.h"
#include "connections/schedules.h"
#include "net/answers.h"
#include "runs/run_jobs.h"

namespace tavro::api {

Answer schedule_switch(WorkspaceCall& call) try {
    Json answer = schedule_set(decider(call), {.connector = call.path[0],
                                               .stream = call.path[1],
                                               .enable = call.body.flag("enabled"),
                                               .version = call.body.json("version")});
    // Comes after the change, so a refused switch starts nothing.
    run_due_schedules(call.server.run_services(), call.caller.store);
    return answer;
} catch (const NotTried& error) {
    // `needs_trial` lets a client tell this refusal from other errors with status 400.
    return net::json_answer({{"error", error.what()}, {"needs_trial", true}}, 400);
}

}  // namespace tavro::api
