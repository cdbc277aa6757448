#include "runs/run_plan.h"

#include <fmt/format.h>

#include <algorithm>

#include "catalog/stream_tables.h"
#include "catalog/visible.h"
#include "connections/schedules.h"
#include "definitions/code_authors.h"
#include "runs/connector_code.h"
#include "runs/tool_fields.h"
#include "seal/seal_guard.h"
#include "store/registry.h"

namespace tavro {

namespace {

void check_key(db::Connection& db, const StreamSpec& shape) {
    const bool by_connection = table_keyed_by_connection(db, shape.target_table);
    if (by_connection == shape.connection_in_key) return;
    throw Error(fmt::format(
        "the key of '{}' was fixed when the table was created ({}): `connection_in_key` cannot change "
        "afterwards. Keep it as it is, or detach and purge the table (`connector_detach`) and define the "
        "stream again.",
        shape.target_table, by_connection ? "the connection is part of it" : "the connection is NOT part of it"));
}

// Tells whether the table is sealed.
bool check_table(db::Connection& db, const StreamSpec& shape) {
    const auto& table = shape.target_table;
    const auto ownership = table_ownership(db, table);
    if (!ownership) {
        throw Error(
            fmt::format("the table '{}' of {}.{} does not exist (purged?): `connector_define` again re-attaches the "
                        "tool and recreates it",
                        table, shape.connector, shape.name));
    }
    if (ownership->detached) {
        throw Error(
            fmt::format("{} is detached: '{}' is a read-only archive. Re-attach with `connector_define` (same "
                        "connector and stream) to resume.",
                        shape.connector, table));
    }
    if (!ownership->sealed) return false;
    if (ownership->owner != shape.owner()) {
        throw Error(fmt::format("'{}' is sealed and owned by {}, not by {}: one owner per table", table,
                                ownership->owner.value_or(""), shape.owner()));
    }
    check_key(db, shape);
    return true;
}

unsigned call_budget(const StreamSpec& stream, const RunRequest& request) {
    constexpr std::int64_t kUsualCalls = 200, kMostCalls = 1000;
    const auto asked = request.max_pages.value_or(stream.max_pages.value_or(kUsualCalls));
    return std::clamp<std::int64_t>(asked, 1, request.dry_run ? kTrialCalls : kMostCalls);
}

// A remote tool may give its records further fields at any time. An agent chooses which ones the stream takes whose
// code it wrote, unless that keeps whole records. The window takes all.
bool wants_every_field(const RunPlan& plan) {
    const Author window{std::string(kLocalOwner), ""};
    return is_mcp_connector(plan.snapshot.spec()) &&
           (plan.stream.raw || std::ranges::find(plan.authors, window) != plan.authors.end());
}

RunPlan checked_plan(Store& store, db::Connection& db, const RunRequest& request) {
    const auto& key = request.key;
    RunPlan plan{.snapshot = read_connection(db, key.connector, key.connection)};
    plan.authors = code_authors(db, plan.snapshot.connector)[key.stream];
    plan.stream = stream_by_name(plan.snapshot.connector.spec, key.stream);
    check_fetch_transforms(db, plan.stream);
    plan.sealed = check_table(db, plan.stream);
    if (!request.dry_run) {
        if (!has_clean_dry_run(db, key.connector, key.stream))
            throw Error(fmt::format(
                "no successful dry run for {}.{} in version {}: `connector_run(dry_run=true)` first (and it "
                "must end as 'ok'). Any modification of the connector invalidates it.",
                key.connector, key.stream, plan.snapshot.connector.version));
        // A policy may have begun to read the table since they wrote the code.
        for (const auto& author : plan.authors)
            refuse_deciding_table(as_caller(store, author).sight(), plan.stream.target_table);
    }
    plan.mapping = record_mapping(store, db, plan.stream);
    if (wants_every_field(plan) && plan.stream.mapping.size() < kMostToolColumns)
        plan.mapping.mapped_members = members_in(*plan.stream.paths);
    plan.call_budget = call_budget(plan.stream, request);
    return plan;
}

}  // namespace

RunPlan plan_run(Store& store, const RunRequest& request) {
    auto db = store_reader(store);
    const db::Transaction one_moment(*db);
    if (request.scheduled && !schedule_enabled(*db, request.key.connector, request.key.stream)) throw ScheduleIsOff();
    try {
        return checked_plan(store, *db, request);
    } catch (const db::Error&) {
        throw;
    } catch (const Error& refusal) {
        throw LastingRefusal(refusal.what());
    }
}

}  // namespace tavro
