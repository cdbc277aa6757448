#include "runs/run_reports.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/json.h"

namespace tavro {

namespace {

constexpr double kRecordsOfABatch = 3;

std::string_view verdict_of(double records_per_call, std::size_t calls, std::string_view strategy) {
    if (calls == 1) return "n/a";
    if (records_per_call >= kRecordsOfABatch) return "batch";
    return strategy == "per_record" ? "unit (declared)" : "unit";
}

}  // namespace

Json rate_limit_json(std::optional<std::int64_t> limit, std::optional<std::int64_t> remaining,
                     std::optional<std::int64_t> reset_in_s) {
    if (!limit && !remaining) return nullptr;
    return {{"limit", or_null(limit)}, {"remaining", or_null(remaining)}, {"reset_in_s", or_null(reset_in_s)}};
}

Json net_stats_json(const HostNetStats& before, const HostNetStats& after) {
    const auto added = [&](std::int64_t HostNetStats::*counter) {
        return std::max<std::int64_t>(after.*counter - before.*counter, 0);
    };
    return {{"requests", added(&HostNetStats::requests)},
            {"retries", added(&HostNetStats::retries)},
            {"rate_limited", added(&HostNetStats::rate_limited)},
            {"waited_ms", added(&HostNetStats::waited_ms)},
            {"rate_limit", rate_limit_json(after.limit, after.remaining, after.reset_in_s)}};
}

Json efficiency_report(std::size_t records, std::size_t calls, std::string_view strategy) {
    if (calls == 0) return {{"records_per_call", nullptr}, {"verdict", "n/a"}, {"note", "no HTTP call"}};
    const double records_per_call = std::round(static_cast<double>(records) / static_cast<double>(calls) * 10) / 10;
    const auto verdict = verdict_of(records_per_call, calls, strategy);
    Json report = {{"records_per_call", records_per_call}, {"verdict", verdict}};
    if (verdict == "unit") {
        report["hint"] = fmt::format(
            "{} calls for {} record(s): this stream asks for records one by one or in tiny pages. Look for a batch or "
            "bulk endpoint, a read of several ids at once, an export, the largest page size the API allows, or a "
            "change filter (updated since). Only when none exists, use `ctx.http.many(requests)` (runs several calls "
            "at the same time) and declare `batching: {{strategy: 'per_record', why: ...}}`.",
            calls, records);
    }
    return report;
}

}  // namespace tavro
