#pragma once

#include "provider/call_context.h"

namespace tavro {

// The end of a run that read a remote MCP server: compares the server's tools with those last looked at, and records
// how the run went for a connection signed in from the window. The run's answer gains `mcp_tool_drift` when they
// differ, and the state's sentence in place of `connection` when the server needs a person.
void report_remote_run(ProviderCallContext& context, Json& answer);

}  // namespace tavro
