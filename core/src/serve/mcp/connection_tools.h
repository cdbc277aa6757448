#pragma once

#include <string>

#include "mcp/tool.h"

// The handlers of the tools about connections and single provider calls. Their rows stand with the connector tools.
namespace tavro {

// The code of the connection that the arguments `connector` and `connection` mean.
std::string connection_argument(const ToolCall& call);

Json connector_authenticate_tool(ToolCall& call);
Json connection_list_tool(ToolCall& call);
Json connection_check_tool(ToolCall& call);
Json connector_call_tool(ToolCall& call);
Json connector_mcp_tools_tool(ToolCall& call);

}  // namespace tavro
