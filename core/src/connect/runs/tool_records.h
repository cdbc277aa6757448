#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "provider/mcp_calls.h"

// Finds the records in what a tool of a remote MCP server answers.
namespace tavro {

struct RecordsPlace {
    // The members that lead from the structured result to the list of records. Absent when each text of the answer is
    // one record.
    std::optional<std::vector<std::string>> path = {};
    // Given where each record is the list of its values: the member beside the records that names their columns.
    std::optional<std::string> columns = {};
    // The answer's other lists of objects, each as "data.relations (7)".
    std::vector<std::string> others = {};
};

// The records are the longest list of objects that stands in no other list; it may stand in a text of JSON. So may a
// list of lists beside the names of its columns, which is one of objects in a shorter form. Absent when the answer has
// none.
std::optional<RecordsPlace> find_records(std::string_view tool, const McpToolAnswer& answer);

}  // namespace tavro
