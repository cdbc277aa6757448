#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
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

// Some of the asked entries in the history: those with from <= id < before.
struct HistoryPiece {
    const HistoryRequest& request;
    std::int64_t from, before;

    // Selects them. `bind` fills its place holders, which have the first numbers of the statement.
    std::string condition() const;
    void bind(db::Statement& statement) const;
};

// Makes the `change` when it is wanted. False when no more changes of the piece are.
using TakeChange = std::function<bool(std::int64_t id, const std::function<Json()>& change)>;
// Hands over the changes of the piece that the caller may see, newest first.
using ReadHistoryPiece = std::function<void(const HistoryPiece&, const TakeChange&)>;

// {table, changes}, and where there are more also `older_changes` with their number and `before` for the next page.
Json history_page(const Caller& caller, db::Connection& db, const HistoryRequest& request,
                  const ReadHistoryPiece& read);

}  // namespace tavro
