#pragma once

#include <string>
#include <vector>

#include "base/json_view.h"
#include "catalog/connector_spec.h"
#include "runs/tool_fields.h"
#include "runs/tool_names.h"
#include "runs/tool_records.h"

// The stream that brings in one tool of a remote MCP server.
namespace tavro {

// The code that reads all records of the tool, which the server describes like this.
std::string tool_stream_code(JsonView tool, const RecordsPlace& place);

// The stream's entry. The table keeps the whole records too, as those of other connectors do, for whatever has no
// column. Refuses records without simple fields, and such as no fields tell apart, which have no key.
Json tool_stream(const ToolNames& names, const std::string& code, const std::vector<ToolColumn>& columns,
                 const std::vector<std::string>& key);

// The columns that a stored stream fills, with the types that they have in its table.
std::vector<ToolColumn> stream_columns(db::Connection& db, const StreamSpec& stream);

}  // namespace tavro
