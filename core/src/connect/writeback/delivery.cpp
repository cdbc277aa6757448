#include "writeback/delivery.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/cancel.h"
#include "base/growing_pause.h"
#include "base/json_view.h"
#include "base/text.h"
#include "base/time.h"
#include "connections/failures.h"
#include "outbox/conflicts.h"
#include "outbox/sending.h"
#include "provider/providers.h"
#include "runs/stream_records.h"
#include "seal/seal_guard.h"
#include "writeback/handler_run.h"
#include "writeback/write_spec.h"

namespace tavro {

namespace {

constexpr std::int64_t kMostSends = 5;
constexpr std::chrono::seconds kLongestDelay{3600};
constexpr std::chrono::seconds kFirstRecordPause{1}, kLongestRecordPause{30};
constexpr const char* kStopped = "the server stopped during the send, which goes on after the next start";

class NotEnabled : public Error {
  public:
    NotEnabled()
        : Error(
              "write-back is not enabled for the current version of this stream's write handler: a person enables it "
              "in the console after a dry run") {}
};

// The approval is compared with the very definition that is about to run.
HandlerPlan approved_plan(Store& store, const OutboxEntry& entry) {
    auto db = store_reader(store);
    const db::Transaction one_moment(*db);
    auto plan = plan_handlers(store, *db, read_connection(*db, entry.connector, entry.connection), entry.stream);
    const auto bindings = writeback_tables(*db);
    const auto binding = bindings.find(entry.table_name);
    if (binding == bindings.end() || binding->second.state != "on" || binding->second.approved_hash != plan.hash)
        throw NotEnabled();
    if (!plan.code(entry.op)) throw Error(fmt::format("the stream declares no '{}' write handler", op_word(entry.op)));
    // Without its grant a transformed column of the answer would be stored as NULL.
    check_fetch_transforms(*db, plan.stream);
    return plan;
}

Json build_write_request(const OutboxEntry& entry, const StreamSpec& stream) {
    const auto& content = entry.payload.to_send();
    Json request = {
        {"op", op_word(entry.op)}, {"connection", entry.connection}, {"row", handler_values(content.values, stream)}};
    if (entry.op == OutboxOp::create) return request;
    request["id"] = entry.payload.provider_id.value_or(entry.row.source_id);
    request["changes"] = handler_values(content.changes.after, stream);
    request["old"] = handler_values(content.changes.before, stream);
    request["base"] = entry.payload.base.json();
    return request;
}

// Nothing of the handler's last call has left this machine.
bool never_left(const WriteRunOutcome& outcome) { return outcome.last_call == LastCall::out_of_reach; }

// The number of sends is below kMostSends.
std::chrono::seconds backoff_after(std::chrono::seconds first, std::int64_t sends) {
    return std::min(first * (1 << (std::max<std::int64_t>(sends, 1) - 1)), kLongestDelay);
}

// The record as a run would write it. Its columns stand in the order of the stream's mapping, on which the hash
// depends.
Json table_record(const StreamSpec& stream, const std::string& connection, const MappedRecord& mapped) {
    Json row = Json::object();
    for (const auto& column : stream.mapping) row[column] = member(mapped.row, column);
    return map_stream_record({stream, connection, 0, utc_text()}, std::move(row), mapped.record);
}

// Those that the emitted record has at all.
std::vector<std::string> columns_in(const RecordMapping& mapping, const MappedRecord& answer) {
    std::vector<std::string> columns;
    for (const auto& column : mapping.columns)
        if (json_at_path(answer.record, column.path)) columns.push_back(column.name);
    return columns;
}

// What the provider has in the columns that the entry did not change, when a conflict brought that to light. The row
// waited, so no run has written it there.
Json unchanged_columns_of_theirs(const OutboxPayload& payload) {
    Json values = payload.theirs ? payload.theirs->values : Json::object();
    for (const auto& [column, value] : payload.latest.changes.after.items()) values.erase(column);
    return values;
}

// What the row takes from the answer. An answer with only some of the columns is not the provider's record: the row
// keeps the others, and its version becomes unknown.
Json answered_values(const HandlerPlan& plan, const RecordMapping& mapping, const OutboxPayload& payload,
                     const MappedRecord& answer, const Json& record) {
    const auto columns = columns_in(mapping, answer);
    if (columns.size() == plan.stream.mapping.size()) return record;
    Json values = unchanged_columns_of_theirs(payload);
    for (const auto& column : columns) values[column] = member(answer.row, column);
    values.update(RecordVersion().columns());
    return values;
}

void audit_send(Store& store, std::string_view outcome, std::string_view summary) {
    record_audit(store, kWritebackSender, "outbox_send", outcome, summary);
}

// A full disk must not make the provider get a change twice: what is known of a send is recorded as soon as that works.
void keep(const std::stop_token& stop, const std::function<void()>& write) {
    for (GrowingPause pause(kFirstRecordPause, kLongestRecordPause);;) {
        try {
            return write();
        } catch (const db::Error& error) {
            if (!error.may_pass() || !sleep_for(stop, pause.take())) throw;
        }
    }
}

// This send does not count.
void put_off(Store& store, OutboxEntry entry, std::string_view reason, std::chrono::milliseconds delay) {
    --entry.attempts;
    retry_entry_later(store, entry, reason, std::chrono::ceil<std::chrono::seconds>(delay));
}

void fail_entry(Store& store, const OutboxEntry& entry, std::string_view error,
                std::optional<OwnError> own_error = {}) {
    record_entry_failure(store, entry, error, own_error);
    audit_send(store, "failed", fmt::format("entry {} {}", entry.id, op_word(entry.op)));
}

// Its steps throw what ends the send. Any other error than those of `connections/failures.h` fails the entry for good.
class Delivery {
  public:
    Delivery(Providers& providers, Store& store, const OutboxEntry& entry, const std::stop_token& stop)
        : providers_(providers), store_(store), entry_(entry), stop_(stop), plan_(approved_plan(store, entry)) {}

    void send() {
        if (!passes_freshness_check()) return;
        // Without an update handler a deferred change could never follow.
        if (!plan_.code(OutboxOp::update)) forget_try();
        auto outcome = try_write();
        if (is_refusal(outcome)) {
            // A deferred change may mend what the provider has refused.
            const bool has_more = !entry_.payload.deferred.empty();
            forget_try();
            if (has_more) outcome = try_write();
        }
        if (outcome.error) end_with_error(outcome);
        try {
            apply_write_answer(outcome);
        } catch (const Error&) {
            store_payload();
            throw;
        }
    }

  private:
    Json request() const { return build_write_request(entry_, plan_.stream); }

    // A 500 at the last send counts too: a provider that had carried the try out would repeat its success, and a value
    // on which it always fails could otherwise never be corrected.
    bool is_refusal(const WriteRunOutcome& outcome) const {
        const bool fails_to_the_end = entry_.attempts >= kMostSends && outcome.statuses.contains(500);
        return outcome.error && !never_left(outcome) && (!outcome.may_pass || fails_to_the_end);
    }

    void store_payload() const {
        keep(stop_, [&] { save_entry_payload(store_, entry_); });
    }

    [[noreturn]] static void end_with_error(const WriteRunOutcome& outcome) {
        if (never_left(outcome)) throw OutOfReach(*outcome.error);
        if (outcome.may_pass && outcome.wait_asked > 0)
            throw AskedToWait(*outcome.error, std::chrono::seconds(outcome.wait_asked));
        if (outcome.may_pass) throw TemporaryFailure(*outcome.error);
        throw Error(*outcome.error);
    }

    void require_running() const {
        if (stop_.stop_requested()) throw TemporaryFailure(kStopped);
    }

    WriteRunOutcome run(HandlerMode mode, const std::string& code, std::optional<std::string> idempotency_key = {}) {
        require_running();
        try {
            auto outcome = run_write_handler(providers_, store_, plan_,
                                             {mode, code, request(), std::move(idempotency_key), stop_, secret_});
            secret_ = outcome.secret;
            return outcome;
        } catch (const TemporaryFailure& no_token) {
            // A stop also ends the wait for a sign-in.
            require_running();
            throw OutOfReach(no_token.what());
        } catch (const Error&) {
            require_running();
            throw;
        }
    }

    WriteRunOutcome try_write() {
        auto outcome = run(HandlerMode::write, *plan_.code(entry_.op), entry_.idempotency_key);
        entry_.payload.may_have_acted |= outcome.may_have_acted;
        if (outcome.error) {
            const bool may_repeat_anew = never_left(outcome) && !outcome.may_have_acted;
            if (!may_repeat_anew && !is_refusal(outcome)) entry_.payload.keep_try();
            store_payload();
        }
        require_unrefused_secret();
        return outcome;
    }

    // The change itself was not judged, so it waits for the person as it does after any refused sign-in.
    void require_unrefused_secret() const {
        if (secret_ == SecretVerdict::refused)
            throw CredentialsRefused(
                fmt::format("HTTP 401: the credentials of connection '{}' of '{}' were refused. Its changes wait until "
                            "an administrator enters its secrets again in the console",
                            entry_.connection, entry_.connector));
    }

    void forget_try() {
        if (!entry_.payload.tried) return;
        entry_.payload.forget_try();
        save_entry_payload(store_, entry_);
    }

    // False when this send has ended, because the provider has the changes already or in a conflict.
    bool passes_freshness_check() {
        const auto fetch = plan_.fetch_code();
        if (entry_.op != OutboxOp::update || !fetch) return true;
        const auto outcome = run(HandlerMode::read, *fetch);
        require_running();
        require_unrefused_secret();
        if (outcome.error) end_with_error(outcome);
        if (!outcome.answer) return true;
        const auto& answer = *outcome.answer;
        auto record = table_record(plan_.stream, entry_.connection, answer);
        const auto columns = columns_in(plan_.record_mapping, answer);
        if (is_fresh(record, columns)) return true;
        if (has_changes(entry_, record)) {
            end_as_done(JsonView(record).text("_source_id"),
                        answered_values(plan_, plan_.record_mapping, entry_.payload, answer, record));
            return false;
        }
        for (const auto& column : plan_.stream.mapping)
            if (!contains(columns, column)) record.erase(column);
        keep(stop_, [&] { record_entry_conflict(store_, entry_, record); });
        audit_send(store_, "conflict", fmt::format("entry {}", entry_.id));
        return false;
    }

    bool is_fresh(const Json& record, const std::vector<std::string>& columns) const {
        auto db = store_reader(store_);
        db::StatementCache sql(*db);
        return tavro::is_fresh(sql, entry_, plan_.stream, record, columns);
    }

    void apply_write_answer(const WriteRunOutcome& outcome) {
        if (outcome.emitted == 0)
            throw Error("the write handler emitted no record: it must ctx.emit the provider's answer");
        if (!outcome.answer) throw Error("the answer has no record the stream mapping can read");
        const auto& answer = *outcome.answer;
        const auto record = table_record(plan_.stream, entry_.connection, answer);
        const auto provider_id = JsonView(record).text("_source_id");
        if (provider_id.empty())
            throw Error("the answer does not carry the provider's ID (the key column of the stream)");
        end_as_done(provider_id, answered_values(plan_, plan_.answer_mapping, entry_.payload, answer, record));
    }

    void end_as_done(const std::string& provider_id, const Json& values) const {
        try {
            keep(stop_, [&] { finish_entry(store_, entry_, provider_id, values); });
        } catch (const db::Error& error) {
            // The provider has the changes, so the entry must not come back by itself.
            throw Error(error.what());
        }
        audit_send(store_, "ok", fmt::format("entry {} {} by {}", entry_.id, op_word(entry_.op), entry_.requested_by));
    }

    Providers& providers_;
    Store& store_;
    OutboxEntry entry_;
    const std::stop_token& stop_;
    const HandlerPlan plan_;
    SecretVerdict secret_ = SecretVerdict::none;
};

}  // namespace

std::optional<std::chrono::milliseconds> deliver_entry(Providers& providers, Store& store, const OutboxEntry& entry,
                                                       std::chrono::milliseconds pause, const std::stop_token& stop) {
    const auto end = [&](const std::function<void()>& write) { keep(stop, write); };
    const auto rest = [&](const Error& reason, std::chrono::milliseconds time) {
        // The next start goes on at once.
        if (stop.stop_requested()) time = {};
        end([&] { put_off(store, entry, stop.stop_requested() ? kStopped : reason.what(), time); });
        return time;
    };
    try {
        Delivery(providers, store, entry, stop).send();
    } catch (const db::Error&) {
        throw;
    } catch (const CredentialsRefused& refusal) {
        end([&] { leave_entry_to_person(store, entry, refusal.what()); });
    } catch (const OutOfReach& failure) {
        return rest(failure, pause);
    } catch (const AskedToWait& failure) {
        return rest(failure, std::min(failure.wait, kLongestDelay));
    } catch (const TemporaryFailure& failure) {
        if (stop.stop_requested()) return rest(failure, {});
        if (entry.attempts >= kMostSends) {
            end([&] { fail_entry(store, entry, failure.what()); });
        } else {
            end([&] {
                retry_entry_later(store, entry, failure.what(),
                                  backoff_after(providers.settings.first_write_delay, entry.attempts));
            });
        }
    } catch (const NotEnabled& refusal) {
        end([&] { fail_entry(store, entry, refusal.what(), OwnError::not_enabled); });
    } catch (const std::exception& error) {
        end([&] { fail_entry(store, entry, error.what()); });
    }
    return std::nullopt;
}

}  // namespace tavro
