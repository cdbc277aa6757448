#pragma once

#include <functional>
#include <map>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "catalog/stream_tables.h"
#include "connections/connection_snapshot.h"
#include "outbox/entry.h"
#include "provider/call_context.h"
#include "runs/record_mapping.h"

// One run of one of a stream's handlers: `create`, `update` or `fetch`.
namespace tavro {

// What the handlers of a stream run with, all read at one moment: the code that runs is the one that the hash names.
struct HandlerPlan {
    ConnectionSnapshot snapshot;
    StreamSpec stream;
    std::string hash;
    RecordMapping record_mapping;  // for what `fetch` emits
    RecordMapping answer_mapping;  // for what `create` and `update` emit

    // Absent when the stream declares no handler of that name.
    std::optional<std::string> code(OutboxOp op) const {
        if (!stream.write) return std::nullopt;
        return op == OutboxOp::create ? stream.write->create : stream.write->update;
    }
    std::optional<std::string> fetch_code() const { return stream.write ? stream.write->fetch : std::nullopt; }
};
// The connection is the one, with its open transaction, on which the snapshot was read. Refuses an unknown stream.
HandlerPlan plan_handlers(const Store& store, db::Connection& db, ConnectionSnapshot snapshot, std::string_view stream);

// Values of the stream's table as a handler reads them. The table holds a boolean as 0 or 1, and JSON as its text.
Json handler_values(Json values, const StreamSpec& stream);
// The ID by which the provider knows the record of an update.
std::string provider_id_of(const OutboxEntry& entry);
// What the handlers get of the entry, as `ctx.write`.
Json build_write_request(const OutboxEntry& entry, const StreamSpec& stream);

enum class HandlerMode {
    read,   // its calls may only read
    write,  // its calls may write, and carry the idempotency header
    dry,    // as a write, but its calls are recorded and get a canned answer: nothing is sent
};

struct HandlerCall {
    HandlerMode mode;
    std::string code;
    const Json& request;  // ctx.write
    std::optional<std::string> idempotency_key = {};
    // Lets a call under way end that may change something, and the handler with it unless it has more to call.
    std::stop_token cancel = {};
    SecretVerdict secret = SecretVerdict::none;   // what an earlier handler of the same send has found out
    std::string person = {};                      // whose change is sent, or who tries the handler
    std::function<void()> require_approval = {};  // as in WriteContext
};

struct MappedRecord {
    Json record;  // as it was emitted
    Json row;     // {column: value}
};

struct WriteRunOutcome {
    std::size_t emitted = 0;
    std::optional<MappedRecord> answer;  // the first record that has the key
    bool ends_with_reading = false;      // the last call was a GET, so the answer may be a copy that lags behind
    std::optional<std::string> error;    // the code did not end normally
    bool may_pass = false;               // another try may succeed where this one had an error
    std::map<int, unsigned> statuses;    // HTTP status to number of answers; 0 for calls that failed
    bool may_have_acted = false;         // as in ProviderCallContext, like the next three
    LastCall last_call = LastCall::answered;
    std::uint64_t wait_asked = 0;
    SecretVerdict secret = SecretVerdict::none;
    Json requests;  // what a dry run would have sent
    std::vector<std::string> log;
};

// A failure of the code is part of the outcome. What keeps it from starting is thrown as by `connection_call_context`.
WriteRunOutcome run_write_handler(Providers& providers, Store& store, const HandlerPlan& plan, const HandlerCall& call);

}  // namespace tavro
