#pragma once

#include <chrono>
#include <cstdint>
#include <limits>
#include <optional>
#include <string_view>

#include "base/cancel.h"
#include "base/json.h"
#include "policy/caller.h"

// How many rows a table or view has, for its description, a list or a page. To count all rows of a large table is to
// read the whole of it, so these counts end early and then tell how many there are at least.
namespace tavro {

struct RowCount {
    std::optional<std::int64_t> rows = {};  // absent when nothing could be told in time
    bool has_more = false;

    // The number, "more than 1,000,000", or null.
    Json told() const;
};

// How long one table is counted.
inline constexpr std::chrono::milliseconds kCountingTime{250};

struct CountLimits {
    std::chrono::milliseconds time = kCountingTime;
    std::int64_t most = std::numeric_limits<std::int32_t>::max();
};

// Divides the time for a list of tables. When it is used up, each of the others still gets enough to tell whether it is
// a large one.
class ListCountingTime {
  public:
    std::chrono::milliseconds of_next() const;

  private:
    const Deadline end_ = deadline_after(std::chrono::seconds{6});
};

// The rows that the caller sees. Throws for a name that they cannot read.
RowCount count_rows(const Caller& caller, std::string_view source, const CountLimits& limits = {});

}  // namespace tavro
