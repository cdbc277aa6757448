#pragma once

#include <string>
#include <vector>

#include "base/json_view.h"
#include "runs/tool_names.h"
#include "runs/tool_records.h"

// The stream that brings in one tool of a remote MCP server.
namespace tavro {

// The code that reads all records of the tool, which the server describes like this.
std::string tool_stream_code(JsonView tool, const RecordsPlace& place);

// The stream's entry. Its columns and its key are derived from the first records that the code brought. Refuses records
// without simple fields, and such as no fields tell apart.
Json tool_stream(const ToolNames& names, const std::string& code, const std::vector<Json>& records);

}  // namespace tavro
