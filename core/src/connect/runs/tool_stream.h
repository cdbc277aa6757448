#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

namespace tavro {

// The entry of a stream that pages through one tool of a remote MCP server. Its columns and its key are derived from
// the structured result of one call. Refuses a result without a list of records, without simple fields, or without a
// field that tells the records apart.
Json stream_for_tool(std::string_view connector, const std::string& tool, const Json& sample);

}  // namespace tavro
