#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "base/json.h"
#include "db/connection.h"
#include "policy/caller.h"

// A table's changes are told in pages, newest first. Other people's changes may lie between those that a caller sees,
// and must neither empty a page nor show in the place where the next one begins. Whoever does not see everything is
// told of no earlier table of that name.
namespace tavro {

struct HistoryRequest {
    std::string table;
    std::int64_t limit = 50;   // 1 to 500
    std::string before;        // what an earlier page said; empty for the newest changes
    std::string row_key = {};  // of the only row that is asked about, as the history stores it
    // So long the answer waits for changes that the caller may see. Without patience only the newest entries are read.
    std::chrono::milliseconds patience{2000};
};

// A page ends with the change that makes it as large as this.
inline constexpr std::size_t kBytesOfHistoryPage = 4'000'000;

// The entries in the history of which a page may tell: those with first <= id < before.
struct HistoryRange {
    HistoryRange(const Caller& caller, db::Connection& db, const HistoryRequest& request);

    // Selects them. `bind` fills its place holders, which have the first numbers of the statement.
    std::string condition() const;
    void bind(db::Statement& statement) const;

    const HistoryRequest& request;
    const std::int64_t first;
    std::int64_t before;
};

struct HistoryEntry {
    std::int64_t id;
    std::function<Json()> change;  // makes it when it is wanted; absent where the caller may not see it
};
// Gives the entries of the range one by one, newest first.
using NextHistoryEntry = std::function<std::optional<HistoryEntry>()>;

// {table, changes}, and where there are more also `older_changes` with their number and `before` for the next page.
Json history_page(const Caller& caller, db::Connection& db, const HistoryRange& range, const NextHistoryEntry& next);

}  // namespace tavro
