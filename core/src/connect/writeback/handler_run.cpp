#include "writeback/handler_run.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include "base/cancel.h"
#include "base/text.h"
#include "outbox/bindings.h"
#include "outbox/sending.h"
#include "provider/masked_texts.h"
#include "provider/provider_call.h"
#include "provider/requests.h"
#include "runs/connector_code.h"
#include "runs/provider_binding.h"

namespace tavro {

namespace {

constexpr unsigned kCallBudget = 20;
constexpr std::int64_t kLongestCannedList = 100;

// The place of a dotted path in the value, made where it is missing.
Json& make_path(Json& value, std::string_view path) {
    Json* place = &value;
    for (const auto& step : split(path, '.')) {
        const auto index = parse_integer(step).value_or(-1);
        if (index >= 0 && index < kLongestCannedList && (place->is_array() || place->is_null())) {
            place = &(*place)[index];
        } else {
            if (!place->is_object()) *place = Json::object();
            place = &(*place)[step];
        }
    }
    return *place;
}

// It reads as a search that found nothing, and as the answer to a write in which the mapping finds the key.
Json canned_answer(const RecordMapping& mapping) {
    Json answer = {
        {"dry_run", true}, {"id", "dry-run"}, {"results", Json::array()}, {"items", Json::array()}, {"total", 0}};
    for (const auto& column : mapping.columns)
        if (contains(mapping.key_columns, column.name)) make_path(answer, column.path) = "dry-run";
    return answer;
}

// {column: path} for reading the provider's answer to a write: `write.mapping`, else the stream's mapping.
const Json& answer_paths(const StreamSpec& stream) {
    return stream.write && stream.write->mapping ? *stream.write->mapping : *stream.paths;
}

std::optional<WriteContext> write_context(const HandlerPlan& plan, const HandlerCall& call) {
    if (call.mode == HandlerMode::read) return std::nullopt;
    WriteContext write{.idempotency_header = plan.stream.write->idempotency.header,
                       .idempotency_key = call.idempotency_key.value_or(""),
                       .require_approval = call.require_approval};
    if (call.mode == HandlerMode::dry) write.dry_answer = canned_answer(plan.answer_mapping);
    return write;
}

std::optional<MappedRecord> first_mapped(const RecordMapping& mapping, const std::vector<std::string>& records) {
    for (const auto& record : records) {
        auto mapped = records_to_rows(mapping, {&record, 1});
        if (!mapped.rows.empty()) return MappedRecord{parse_json(record).value(), std::move(mapped.rows.front())};
    }
    return std::nullopt;
}

// By 409 a provider also says that it has the change already.
bool takes_change(int status) { return status == 409 || (status > 0 && status < 400); }

// So does a 404: the record is gone. An answer that holds for the moment only tells nothing.
bool tells_of_record(int status) { return status > 0 && !speaks_of_this_moment(status); }

// A limit ends a stream's run without an error, but a handler that was cut short has not done its work.
std::optional<std::string> handler_error(const sandbox::Outcome& outcome, HandlerMode mode) {
    if (outcome.error) return outcome.error;
    if (!outcome.complete)
        return fmt::format("the handler was stopped: it made more than {} calls, or emitted too many records",
                           kCallBudget);
    return failure_of_all_calls(outcome.statuses, mode == HandlerMode::write ? takes_change : tells_of_record);
}

// A service may say 429 in an answer of any status, of which only what the handler throws tells.
bool error_may_pass(const sandbox::Outcome& outcome) {
    for (const auto& [status, count] : outcome.statuses)
        if (status == 0 || speaks_of_this_moment(status)) return true;
    static const RE2 passing(R"(request failed|timed out|\b429\b)");
    return RE2::PartialMatch(outcome.thrown, passing);
}

}  // namespace

HandlerPlan plan_handlers(const Store& store, db::Connection& db, ConnectionSnapshot snapshot, std::string_view name) {
    const auto stream = stream_by_name(snapshot.connector.spec, name);
    auto hash = write_handler_hash(snapshot.connector.spec, stream);
    return {.snapshot = std::move(snapshot),
            .stream = stream,
            .hash = std::move(hash),
            .record_mapping = record_mapping(store, db, stream),
            .answer_mapping = record_mapping(store, db, stream, answer_paths(stream))};
}

Json handler_values(Json values, const StreamSpec& stream) {
    for (auto& [column, value] : values.items()) {
        const auto type = stream.type_of(column);
        if (type == "boolean" && value.is_number()) value = value != 0;
        if (type == "json" && value.is_string()) value = parse_json(value.get<std::string>()).value_or(value);
    }
    return values;
}

std::string provider_id_of(const OutboxEntry& entry) { return entry.payload.provider_id.value_or(entry.row.source_id); }

Json build_write_request(const OutboxEntry& entry, const StreamSpec& stream) {
    const auto& content = entry.payload.to_send();
    Json request = {
        {"op", op_word(entry.op)}, {"connection", entry.connection}, {"row", handler_values(content.values, stream)}};
    if (entry.op == OutboxOp::create) return request;
    request["id"] = provider_id_of(entry);
    request["changes"] = handler_values(content.changes.after, stream);
    request["old"] = handler_values(content.changes.before, stream);
    request["base"] = entry.payload.base.json();
    return request;
}

WriteRunOutcome run_write_handler(Providers& providers, Store& store, const HandlerPlan& plan,
                                  const HandlerCall& call) {
    const auto context =
        connection_call_context(providers, store, plan.snapshot, call.person, call.cancel, write_context(plan, call));
    context->sender = kWritebackSender;
    context->secret = call.secret;
    refuse_masked_texts(*context, call.request);
    // The outbox has a share of the memory, so that no person's scripts hold up the changes of others.
    auto options = provider_options(*context, call.mode == HandlerMode::dry ? call.person : "");
    options.write_payload = json_text(call.request);
    options.idempotency_key = call.idempotency_key;
    options.call_budget = kCallBudget;
    options.dry_run = call.mode == HandlerMode::dry;
    CancelFlag cut_short;
    bool ends_with_reading = false;
    if (call.mode == HandlerMode::write) {
        // A handler that goes on after a call was not made could emit its record as if nothing were missing.
        options.cancel = cut_short.token();
        options.http = [&, http = std::move(options.http)](const sandbox::HttpRequest& request) {
            try {
                if (call.cancel.stop_requested()) throw Error("cancelled");
                ends_with_reading = request.method == "GET";
                return http(request);
            } catch (const Error&) {
                if (call.cancel.stop_requested()) cut_short.raise();
                throw;
            }
        };
    }
    auto outcome = run_connector_code(call.code, std::move(options));
    if (auto refusal = context->refusal()) {
        outcome.error = std::move(refusal);
        outcome.thrown.clear();
        outcome.statuses.erase(0);
    }
    const auto& mapping = call.mode == HandlerMode::read ? plan.record_mapping : plan.answer_mapping;
    return {.emitted = outcome.records.size(),
            .answer = first_mapped(mapping, outcome.records),
            .ends_with_reading = ends_with_reading,
            .error = handler_error(outcome, call.mode),
            .may_pass = error_may_pass(outcome),
            .statuses = std::move(outcome.statuses),
            .may_have_acted = context->may_have_acted,
            .last_call = context->last_call,
            .wait_asked = context->wait_asked,
            .secret = context->secret,
            .requests = context->dry_requests(),
            .log = std::move(outcome.log)};
}

}  // namespace tavro
