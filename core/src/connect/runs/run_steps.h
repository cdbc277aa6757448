#pragma once

#include <chrono>

#include "policy/caller.h"
#include "provider/call_context.h"
#include "runs/run_plan.h"
#include "runs/run_result.h"

// A run has three steps. Reading decides what the provider is asked, and whether that is asked once more. Judging
// decides what the answers prove. Saving does what follows from that. Each fills its own part of the result, and gets
// those of the steps before it to read.
namespace tavro {

// What all steps go by.
struct RunBasis {
    const Caller& caller;
    const RunRequest& request;
    const RunPlan& plan;
    ProviderCallContext& provider;
    const StreamProgress& before;  // where the earlier runs left off
    const StreamRun& run;
    std::chrono::steady_clock::time_point started = std::chrono::steady_clock::now();
};

// Where a run begins after these ones, as the code gets it in `ctx.cursor`; none for the start.
std::optional<std::string> beginning_after(const std::optional<Watermark>& watermark);

// Brings the records into the table while the code runs. Where this throws, `came` has what came until then.
void read_provider(const RunBasis& basis, WhatCame& came);

// Whether the next run does not read the same again, since the code keeps a state or leaves a backlog.
bool moves_on(const RunBasis& basis, const WhatCame& came);
// The status by which the service refuses the connection's secrets, where all its answers have that one. A service that
// knows the caller may still refuse one stream with 403, so that alone counts only for secrets that it has never
// accepted, and for a session, whose end many sites tell so. Without secrets, a remote MCP server asks for a sign-in,
// and a web API for another definition.
std::optional<int> refusal_of_secrets(const RunBasis& basis, const WhatCame& came);

// Writes nothing and asks nobody. This is the one place that decides whether missing rows count as deleted: whatever
// else comes to end, skip or settle a run's records goes by the verdict. (MovingLists.LeaveNextToNoRecordBehind,
// MovingRuns.*)
Verdict judge(const RunBasis& basis, const WhatCame& came);

// After a real run of any status.
Saved save_progress(const RunBasis& basis, const WhatCame& came, const Verdict& verdict);

}  // namespace tavro
