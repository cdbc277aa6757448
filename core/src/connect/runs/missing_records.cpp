#include "runs/missing_records.h"

#include <fmt/format.h>

#include "db/sql.h"
#include "outbox/payload.h"
#include "runs/connector_code.h"
#include "runs/deletions.h"
#include "runs/provider_binding.h"

namespace tavro {

namespace {

constexpr std::size_t kMostAsked = 200;
constexpr unsigned kCallsForOne = 20;

// What `ctx.write` holds for a `fetch` handler before an update.
std::vector<Json> requests_for_missing(Store& store, const StreamRun& run) {
    const auto sql = fmt::format("SELECT _source_id, {} FROM {} WHERE {} AND _import_id IS NOT NULL LIMIT {}",
                                 sql::idents(run.shape.mapping), sql::ident(run.shape.target_table), missing_rows(run),
                                 kMostAsked + 1);
    std::vector<Json> requests;
    auto db = store_reader(store);
    for (auto& row : db->query(sql, run.connection, run.id)) {
        Json values = row.named_columns();
        values.erase("_source_id");
        requests.push_back({{"op", "update"},
                            {"connection", run.connection},
                            {"row", std::move(values)},
                            {"id", row.text(0)},
                            {"changes", Json::object()},
                            {"old", Json::object()},
                            {"base", RecordVersion().json()}});
    }
    return requests;
}

bool is_gone(const sandbox::Outcome& outcome) {
    if (!outcome.records.empty()) return false;
    return !outcome.error || outcome.statuses.contains(404) || outcome.statuses.contains(410);
}

}  // namespace

SecondLook look_again(ProviderCallContext& context, const StreamRun& run, unsigned most_calls) {
    SecondLook look;
    if (!run.shape.write || !run.shape.write->fetch) return look;
    auto requests = requests_for_missing(context.store, run);
    for (std::size_t i = 0; i < requests.size(); ++i) {
        if (i == kMostAsked || look.calls >= most_calls || context.cancel.stop_requested()) {
            look.asked_for_all = false;
            break;
        }
        auto options = provider_options(context);
        options.call_budget = std::min(kCallsForOne, most_calls - static_cast<unsigned>(look.calls));
        options.write_payload = json_text(requests[i]);
        const auto outcome = run_connector_code(*run.shape.write->fetch, std::move(options));
        look.calls += outcome.calls;
        if (!is_gone(outcome)) look.kept.push_back(requests[i]["id"].get<std::string>());
    }
    return look;
}

}  // namespace tavro
