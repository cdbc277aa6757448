#pragma once

#include "mcp/tool.h"

// The handlers of the tools that reach the public store of connectors.
namespace tavro::package_tools {

Json publish_request(ToolCall& call);
Json install(ToolCall& call);

}  // namespace tavro::package_tools
