#pragma once

#include <memory>
#include <vector>

#include "jobs/jobs.h"
#include "policy/caller.h"
#include "runs/run_plan.h"
#include "runs/running_streams.h"

// The two ways in which runs begin: somebody asks for one, or a schedule is due. Both run as jobs.
namespace tavro {

// The tool `connector_run`: gives the run's answer, or the job's "running" answer after `TAVRO_JOB_WAIT_S` seconds.
// The request's connection is a code, as `resolve_connection` gives it. `cancel` stops the run. Needs `write`.
Json connector_run(const RunServices& services, const Caller& caller, const RunRequest& request,
                   std::stop_token cancel);

// The scheduler's tick for one workspace: starts a job for each schedule that is due, and waits for none. A failure is
// logged. Gives the jobs.
std::vector<std::shared_ptr<Job>> run_due_schedules(const RunServices& services, Store& store);

}  // namespace tavro
