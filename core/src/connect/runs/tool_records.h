#pragma once

#include <optional>
#include <string>
#include <vector>

#include "provider/mcp_calls.h"

// Finds the records in what a tool of a remote MCP server answers.
namespace tavro {

struct RecordsPlace {
    // The members that lead from the structured result to the list of records. Absent when each text of the answer is
    // one record.
    std::optional<std::vector<std::string>> path;
    std::size_t count;
};

// The records are the longest list of objects that stands in no other list; it may stand in a text of JSON. Absent when
// the answer has none.
std::optional<RecordsPlace> find_records(const McpToolAnswer& answer);

}  // namespace tavro
