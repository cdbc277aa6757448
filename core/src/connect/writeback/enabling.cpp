/*
 * Rehearses a stream's write handlers and switches its write-back on or off. A request first reads
 * a plan of the connector in one transaction, then runs the handlers in dry mode on a made-up row,
 * and at last stores the report under the plan's hash in a writer step of its own. The switch is a
 * separate entry point for a person: it passes on the hash that the person read and ends with the
 * connector's status. Both paths refuse a detached connector, except when the switch only pauses.
 */
#include "writeback/enabling.h"

#include <fmt/format.h>

#include <algorithm>

#include "connections/connections.h"
#include "connectors/owned_tables.h"
#include "definitions/whole_sight.h"
#include "runs/stream_records.h"
#include "writeback/handler_run.h"
#include "writeback/status.h"

namespace tavro {

namespace {

constexpr std::size_t kShownLogLines = 10;
constexpr const char* kDryIdempotencyKey = "dry-run-idempotency-key";
constexpr const char* kNoRecord =
    "the handler emitted no record the stream mapping can read (ctx.emit the provider's answer; the key column must be "
    "found in it)";

// Nothing is sent for a detached connector, so its write-back cannot be on.
void refuse_detached(db::Connection& db, const Connector& connector) {
    if (is_detached(db, connector.spec)) throw Error(detached_sentence(connector.name));
}

HandlerPlan plan_dry_run(Store& store, const Sight& sight, const BindingKey& key) {
    auto db = store_reader(store);
    // The connection and the plan are read in one transaction, so the hash, the mappings and the
    // code belong to the same state of the connector.
    const db::Transaction one_moment(*db);
    auto snapshot = read_connection(*db, key.connector, default_connection(*db, key.connector));
    // Sight is checked before detachment, so a caller without the whole connector in sight is
    // refused before hearing about its state.
    require_connector_whole(sight, snapshot.connector);
    refuse_detached(*db, snapshot.connector);
    auto plan = plan_handlers(store, *db, std::move(snapshot), key.stream);
    // A dry run later reads the idempotency header through `write` without a check, so a stream
    // without that block has to stop here.
    if (!plan.stream.write) {
        throw Error(
            fmt::format("{} declares no `write` block: add write handlers to the stream (`connector_stream_set`; see "
                        "`workspace_guide(topic='writes')`)",
                        key.text()));
    }
    return plan;
}

// Builds the row from the writable columns alone; other names in the sample do not reach it. A
// given value wins, even a null. Otherwise the column's type picks the value, and a type outside
// the table gets text: a column `title` becomes "sample title". The last step gives values the
// form a real send uses, so a boolean given as 1 becomes true.
Json sample_row(const HandlerPlan& plan, const Json& given) {
    const Json by_type = {{"datetime", "2026-01-01 00:00:00"},
                          {"date", "2026-01-01"},
                          {"integer", 1},
                          {"real", 1.5},
                          {"boolean", true},
                          {"json", Json::object()}};
    Json row = Json::object();
    for (const auto& column : writable_columns(plan.stream)) {
        const auto type = plan.stream.type_of(column);
        row[column] = given.contains(column) ? given.at(column) : by_type.value(type, Json("sample " + column));
    }
    return handler_values(std::move(row), plan.stream);
}

// The key of the sample's record, in the form that a record of the stream has.
std::string sample_id(const StreamSpec& stream, const Json& given) {
    // A key column that the sample leaves out gets a fixed text, so an update has an id even when
    // the sample holds writable columns only.
    Json key = Json::object();
    for (const auto& column : stream.key_columns)
        key[column] = given.contains(column) ? given.at(column) : Json("dry-run-id");
    return record_id(stream, key);
}

// Has the same fields as `build_write_request` gives a real send. A create ends after `row`; an
// update also carries `id`, `changes`, `old` and `base`. Only the first column of the row counts
// as changed, from null to its sample value, while `row` still holds them all.
Json dry_request(OutboxOp op, const std::string& connection, const std::string& id, const Json& row) {
    Json request = {{"op", op_word(op)}, {"connection", connection}};
    if (op == OutboxOp::update) request["id"] = id;
    request["row"] = row;
    if (op == OutboxOp::create) return request;
    const std::string column = row.empty() ? "" : row.begin().key();
    request["changes"][column] = member(row, column);
    request["old"][column] = nullptr;
    request["base"] = RecordVersion().json();
    return request;
}

Json step_report(const Json& request, WriteRunOutcome outcome) {
    // A handler that ran without an error but gave no readable record fails too. This has to be
    // settled before `ok` is worked out from the error.
    if (!outcome.error && !outcome.answer) outcome.error = kNoRecord;
    // The minimum keeps a short log as it is: 3 lines stay 3, where a plain resize to 10 would add
    // empty ones.
    outcome.log.resize(std::min(outcome.log.size(), kShownLogLines));
    return {{"ok", !outcome.error},
            {"input", request},
            {"requests", std::move(outcome.requests)},
            {"answer_mapped", outcome.answer ? outcome.answer->row : Json()},
            {"error", outcome.error ? Json(*outcome.error) : Json()},
            {"log", outcome.log}};
}

Json dry_run_report(Providers& providers, const Caller& caller, const HandlerPlan& plan, const Json& sample,
                    const std::stop_token& cancel) {
    const auto row = sample_row(plan, sample);
    Json steps = Json::object();
    for (const auto op : {OutboxOp::create, OutboxOp::update}) {
        const auto code = plan.code(op);
        // An operation without a handler is left out of the report and does not count against it.
        if (!code) continue;
        const auto request = dry_request(op, plan.snapshot.connection, sample_id(plan.stream, sample), row);
        const HandlerCall call{.mode = HandlerMode::dry,
                               .code = *code,
                               .request = request,
                               .idempotency_key = kDryIdempotencyKey,
                               .cancel = cancel,
                               .person = caller.person.email};
        steps[op_word(op)] = step_report(request, run_write_handler(providers, caller.store, plan, call));
    }
    // Iterating a JSON object yields its values, here the step reports, not the operation names.
    const bool clean = std::ranges::all_of(steps, [](const Json& step) { return step["ok"] == true; });
    return {{"ok", clean}, {"hash", plan.hash}, {"connection", plan.snapshot.connection}, {"ops", std::move(steps)}};
}

}  // namespace

Json connector_write_request_enable(Providers& providers, const Caller& caller, const BindingKey& key,
                                    const Json& sample, std::stop_token cancel) {
    require_right(caller.person, "write");
    const auto plan = plan_dry_run(caller.store, caller.sight(), key);
    const auto report = dry_run_report(providers, caller, plan, sample, cancel);
    const bool clean = report["ok"];
    // The handlers have finished by now, so the writer is not held while they run. A failed run is
    // recorded as well, under the hash of the plan that ran, and the enabled state is read in the
    // same step, after the recording.
    const bool enabled = with_writer(caller.store, caller.person.email, [&](db::Connection& db) {
        record_writeback_dry_run(db, key, plan.hash, clean, report, caller.person.email);
        return writeback_is_enabled(db, key);
    });
    if (clean) record_audit(caller.store, caller.person.email, "connector_write_request_enable", "ok", key.text());
    return {
        {"requested", clean},
        {"enabled", enabled},
        {"dry_run", report},
        {"next", clean && enabled ? "a person has enabled this version already"
                 : clean ? "a person enables it in the console (Write-back) after reading the exact requests above; "
                           "you cannot enable it yourself, and until then a write to the table is refused"
                         : "the dry run failed: fix the write handler (`connector_stream_set`) and request again. "
                           "Nothing was sent, so each call got the one answer that `workspace_guide(topic='writes')` "
                           "shows for dry runs, not the provider's"}};
}

Json writeback_set(const Caller& caller, const WritebackSwitch& request) {
    require_connector_manager(caller, request.key.connector);
    const auto& actor = caller.person.email;
    with_writer(caller.store, actor, [&](db::Connection& db) {
        if (request.enable) {
            // The check shares the writer step with the enabling. Pausing skips it, so a detached
            // connector can still be paused.
            refuse_detached(db, load_connector(db, request.key.connector));
            enable_writeback(db, request.key, actor, request.hash);
        } else {
            pause_writeback(db, request.key);
        }
    });
    record_audit(caller.store, actor, "writeback_set", "ok",
                 fmt::format("{} enabled={}", request.key.text(), request.enable));
    return connector_write_status(caller, request.key.connector);
}

}  // namespace tavro
