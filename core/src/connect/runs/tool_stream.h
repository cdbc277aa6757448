#pragma once

#include <string>
#include <vector>

#include "base/json_view.h"
#include "runs/tool_fields.h"
#include "runs/tool_names.h"
#include "runs/tool_records.h"

// The stream that brings in one tool of a remote MCP server.
namespace tavro {

// The code that reads all records of the tool, which the server describes like this.
std::string tool_stream_code(JsonView tool, const RecordsPlace& place);

// The stream's entry, with a column for each of the fields. It keeps the key that it had before, if any, as long as
// that tells the records apart. Refuses records without simple fields, and such as no fields tell apart.
Json tool_stream(const ToolNames& names, const std::string& code, const ToolFields& fields,
                 const std::vector<std::string>& key_before = {});

}  // namespace tavro
