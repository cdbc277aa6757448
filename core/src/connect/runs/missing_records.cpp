#include "runs/missing_records.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

#include "db/sql.h"
#include "outbox/bindings.h"
#include "outbox/write_request.h"
#include "runs/connector_code.h"
#include "runs/deletions.h"
#include "runs/provider_binding.h"

namespace tavro {

namespace {

constexpr std::size_t kMostAsked = 200;
constexpr unsigned kCallsForOne = 20;

// As an update of each would begin.
std::vector<OutboxEntry> entries_of_missing(Store& store, const StreamRun& run) {
    std::vector<std::string> columns = {"_source_id"};
    std::ranges::copy(writable_columns(run.shape), std::back_inserter(columns));
    const auto sql = fmt::format("SELECT {} FROM {} WHERE {} AND _import_id IS NOT NULL LIMIT {}", sql::idents(columns),
                                 sql::ident(run.shape.target_table), missing_rows(run), kMostAsked + 1);
    std::vector<OutboxEntry> entries;
    auto db = store_reader(store);
    for (auto& row : db->query(sql, run.connection, run.id)) {
        OutboxPayload payload;
        const Json values = row.named_columns(1);
        for (const auto& [column, value] : values.items())
            if (!value.is_null()) payload.latest.values[column] = value;
        entries.push_back({.connection = run.connection,
                           .op = OutboxOp::update,
                           .row = {row.text(0), run.connection},
                           .payload = std::move(payload)});
    }
    return entries;
}

bool is_gone(const sandbox::Outcome& outcome) {
    if (!outcome.records.empty()) return false;
    return !outcome.error || outcome.statuses.contains(404) || outcome.statuses.contains(410);
}

}  // namespace

SecondLook look_again(ProviderCallContext& context, const StreamRun& run, const std::string& person,
                      unsigned most_calls) {
    SecondLook look;
    if (!run.shape.write || !run.shape.write->fetch) return look;
    const auto entries = entries_of_missing(context.store, run);
    for (std::size_t i = 0; i < entries.size(); ++i) {
        if (i == kMostAsked || look.calls >= most_calls || context.cancel.stop_requested()) {
            look.asked_for_all = false;
            break;
        }
        auto options = provider_options(context, person);
        options.call_budget = std::min(kCallsForOne, most_calls - static_cast<unsigned>(look.calls));
        options.write_payload = json_text(build_write_request(entries[i], run.shape));
        const auto outcome = run_connector_code(*run.shape.write->fetch, std::move(options));
        look.calls += outcome.calls;
        if (!is_gone(outcome)) look.kept.push_back(entries[i].row.source_id);
    }
    return look;
}

}  // namespace tavro
