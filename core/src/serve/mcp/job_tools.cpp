/*
 * Lets a caller follow a running job or ask it to stop. Both handlers first fetch the job through
 * one lookup, which takes the caller's identity along with the job's id.
 */
#include "mcp/tool.h"
#include "state/server_state.h"

namespace tavro {

namespace {

constexpr std::int64_t kLongestWait = 40;  // seconds

std::shared_ptr<Job> named_job(const ToolCall& call) {
    const auto& caller = call.caller;
    return call.server.jobs.find(call.args.text("job_id"),
                                 {caller.store.workspace(), caller.person.email, caller.restrictions()});
}

Json job_status(ToolCall& call) {
    return named_job(call)->wait(std::chrono::seconds(call.args.count("wait_s", 0, kLongestWait)), call.cancel);
}

Json job_cancel(ToolCall& call) {
    const auto job = named_job(call);
    job->cancel();
    // The answer does not wait for the job to end, hence requested and not cancelled.
    return {{"job_id", job->id()},
            {"cancel_requested", true},
            {"note", "it stops at its next request; what it already read stays written"}};
}

}  // namespace

std::vector<Tool> job_tools() {
    using enum Tool::Trait;
    // Cancelling asks for no right beforehand, so the lookup in `named_job` decides which jobs a
    // caller reaches.
    return {
        {"job_status", read_only | waits, "Job status", "write", job_status},
        {"job_cancel", destructive, "Cancel a job", kForEverybody, job_cancel},
    };
}

}  // namespace tavro
