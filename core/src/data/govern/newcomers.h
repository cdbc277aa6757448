#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "govern/records.h"

namespace tavro {

// What appeared after a policy was approved, so that the policy does not name it: a table, or a column of one.
struct Newcomer {
    std::string table;
    std::string column = {};  // empty for the table itself

    std::string_view kind() const { return column.empty() ? "table" : "column"; }
    std::string name() const { return column.empty() ? table : table + "." + column; }
};

// What that means for whom the policy binds. `subject` begins the sentence: "the table 'orders'", or "each table" for
// several.
std::string newcomer_reason(std::string_view kind, std::string_view subject, std::string_view policy,
                            std::int64_t version, const Principal& principal);

// The open review tasks as the console draws them. Those that only differ in their newcomer have the same reason
// `for_all`, beside what `appeared` ("table" or "column"), its `name` and whether somebody sees it in full (`open`).
// The others have null there.
Json review_tasks_to_draw(db::Connection& db);

}  // namespace tavro
