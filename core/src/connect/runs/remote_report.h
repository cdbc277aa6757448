#pragma once

#include "provider/call_context.h"
#include "runs/run_result.h"

namespace tavro {

// The end of a run that read a remote MCP server: compares the server's tools with those last looked at, and records
// how the run went for a connection signed in from the window. The result gets `tool_drift` and `server_sentence`.
void report_remote_run(ProviderCallContext& context, RunResult& result);

}  // namespace tavro
