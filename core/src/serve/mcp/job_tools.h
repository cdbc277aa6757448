#pragma once

#include "jobs/jobs.h"
#include "mcp/tool.h"

namespace tavro {

// The owner of the jobs that this call starts or asks for.
JobOwner job_owner(const ToolCall& call);

Json job_status(ToolCall& call);
Json job_cancel(ToolCall& call);

}  // namespace tavro
