#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/json.h"
#include "policy/caller.h"

// How many rows a table or view has for its description, a list or a page. Counting all rows of a large table reads the
// whole of it, so a count ends early and then tells how many there are at least.
namespace tavro {

struct RowCount {
    std::optional<std::int64_t> rows = {};  // absent when not even one was found in time
    bool has_more = false;

    // The number, "more than 100,000", or null.
    Json text() const;
};

// Those that the caller sees. Throws for a name that they cannot read.
RowCount count_rows(const Caller& caller, std::string_view source);
// All rows of a table.
RowCount count_rows(db::Connection& db, std::string_view table);

}  // namespace tavro
