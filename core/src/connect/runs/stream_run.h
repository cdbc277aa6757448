#pragma once

#include <stop_token>

#include "policy/caller.h"
#include "runs/run_plan.h"
#include "runs/run_result.h"
#include "runs/running_streams.h"

namespace tavro {

// One run of one stream on one connection, on the calling thread. Its records are written batch by batch while the
// script runs; state, watermark and settlement follow at the end. A dry run keeps nothing but its record.
//
// What refuses the run leaves no record: LastingRefusal and ScheduleIsOff, or a plain Error for what may pass by
// itself. Once the record is open, a failure of the script or of the provider is a status in the result. Only a failure
// of the sandbox or of a save is still thrown, after the record was closed as "failed".
//
// The caller has checked the person's right and sight.
RunResult run_stream(const RunServices& services, const Caller& caller, const RunRequest& request,
                     std::stop_token cancel);

}  // namespace tavro
