#pragma once

#include "mcp/tool.h"

// The handlers of the tools that test, run and schedule the streams of connectors.
namespace tavro::run_tools {

Json test(ToolCall& call);
Json run(ToolCall& call);
Json run_list(ToolCall& call);
Json schedule_status(ToolCall& call);
Json schedule_request_enable(ToolCall& call);

}  // namespace tavro::run_tools
