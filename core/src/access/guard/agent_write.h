#pragma once

#include <functional>
#include <optional>
#include <string>

#include "base/json.h"
#include "db/connection.h"
#include "policy/caller.h"
#include "policy/sight.h"
#include "store/store.h"

// Every write whose SQL or values come from an agent, a person or a connector runs in this one frame.
namespace tavro {

// Turns the changes of write-back tables that follow the given entry of `_tavro_history` into entries of the outbox. It
// runs in the write's transaction, without the authorizer, and may add to the answer.
using WritebackCapture = std::function<void(db::Connection&, const Sight&, std::int64_t last_history_id, Json& answer)>;

struct AgentWriter {
    // The person who writes, and what they may see.
    const Sight& sight;
    // The owner id of a stream or recipe that writes; none for people and agents.
    std::optional<std::string> owner = {};
    // A dry run does everything and then rolls it back.
    bool dry_run = false;
    // Given when the person wrote the SQL and not only values: the policy then decides what it may touch.
    std::optional<std::string_view> sql = {};
    // Without a capture, write-back tables refuse writes like every other table of a connector.
    WritebackCapture capture = {};
};

// One transaction on the writer connection, under the person's name, with the write authorizer installed while the body
// runs: it refuses what the person's rights, the seals and the system's own tables do not allow, and every statement
// that begins or ends a transaction. Any failure undoes everything; database errors come out as sentences for the
// agent.
Json agent_write(Store& store, const AgentWriter& writer, const std::function<Json(db::Connection&)>& body);

// Runs the body under the same authorizer, inside a transaction that the caller began and ends. The caller may write
// the system's own tables before and after. `dry_run` and `capture` are left to the caller too.
Json guarded_write(db::Connection& db, const AgentWriter& writer, const std::function<Json(db::Connection&)>& body);

// The tool `sql_execute`: one INSERT, UPDATE or DELETE.
Json sql_execute(const Caller& caller, std::string_view sql, const Json& parameters, WritebackCapture capture = {});

}  // namespace tavro
