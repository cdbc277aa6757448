#pragma once

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/json.h"
#include "db/connection.h"
#include "policy/caller.h"

namespace tavro {

struct HistoryRequest {
    std::string table;
    std::int64_t limit = 50;   // 1 to 500
    std::string before;        // what an earlier page said; empty for the newest changes
    std::string row_key = {};  // of the only row that is asked about, as the history stores it
    // So long the answer waits for changes that the caller may see. Without patience only the newest entries are read.
    std::chrono::milliseconds patience{2000};
};

// A page of the changes of a table's rows as the caller sees them, newest first: {table, changes}, with `policy` where
// one applies, and with `before` for the next page unless the history ends here. Whoever does not see everything is
// told of no earlier table of that name.
//
// Each change is told as what they saw before it and what they see after it. Where policies choose the rows, the
// history of one that the caller sees now reaches back to the change that brought it into view. That is told as an
// insertion is, with the whole row, since the columns that it left alone would tell of the hidden one.
Json history_as_seen(const Caller& caller, const HistoryRequest& request);

// What a column of that SQL type held. The history has the values of an update as texts, whatever they were.
db::Value recorded_value(std::string text, std::string_view type);

// The history leaves out what changes without a change of the record itself: time stamps, sync states, the raw record.
// Write-back learns of changes from the history, so such a column is never written back.
inline bool is_recorded_column(std::string_view name) {
    constexpr std::array<std::string_view, 8> kUnrecorded = {"_import_id",  "_loaded_at",  "_updated_at",  "_seen_at",
                                                             "_sync_state", "_sync_error", "_source_hash", "_raw"};
    return std::ranges::find(kUnrecorded, name) == kUnrecorded.end();
}

}  // namespace tavro
