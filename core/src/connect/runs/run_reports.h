#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

#include "base/json.h"
#include "provider/pacing.h"

namespace tavro {

// {limit, remaining, reset_in_s}; null when the provider announced neither of the first two.
Json rate_limit_json(std::optional<std::int64_t> limit, std::optional<std::int64_t> remaining,
                     std::optional<std::int64_t> reset_in_s);

// What a connection sent between two snapshots of its counters, whoever sent it.
Json net_stats_json(const HostNetStats& before, const HostNetStats& after);

// How many records a stream gets for one call, with a hint for one that asks for them one by one. The strategy is the
// one that the stream declares under `batching`, or empty.
Json efficiency_report(std::size_t records, std::size_t calls, std::string_view strategy);

}  // namespace tavro
