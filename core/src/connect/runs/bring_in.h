#pragma once

#include <stop_token>
#include <string>

#include "provider/mcp_tools.h"
#include "runs/running_streams.h"

namespace tavro {

// Brings the records of one reading tool into a table, as the local owner: stores a stream for it in the server's
// connector, which is made when there is none, and runs that stream dry and then for real. A dry run that does not end
// "ok" is an answer with `step`, and the stream stays. `note` tells of records that the table may lack.
Json mcp_bring_in_tool(const RunServices& services, Store& store, const McpServerAccess& server,
                       const std::string& tool, const std::stop_token& cancel);

}  // namespace tavro
