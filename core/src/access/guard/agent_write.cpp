#include "guard/agent_write.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "db/limits.h"
#include "db/sql.h"
#include "guard/authorizers.h"
#include "guard/errors.h"
#include "guard/shown_keys.h"
#include "guard/statement.h"

namespace tavro {

namespace {

std::int64_t execute_once(db::Connection& db, std::string_view sql, const Json& parameters) {
    auto statement = db.prepare_only(sql);
    const auto text = statement.normalized();
    // REPLACE deletes the rows that are in its way, without the right to delete and without a trace in the history.
    if (text.find("REPLACE INTO") != text.npos || text.find(" OR REPLACE ") != text.npos)
        throw Error("refused: REPLACE silently deletes existing rows. Use INSERT … ON CONFLICT … DO UPDATE.");
    if (statement.columns() > 0 && !statement.read_only() && !statement.is_explain())
        throw Error("a write answers with its number of rows: leave out RETURNING, and read them with `sql_query`");
    if (statement.columns() > 0)
        throw db::Error("Execute returned results - did you mean to call query?", SQLITE_MISUSE);
    bind_parameters(statement, parameters);
    statement.step();
    return sqlite3_changes64(db.handle());
}

// Of the tables that a caller's statement may change.
KeyColumns closed_keys(db::Connection& db, const AgentWriter& writer) {
    KeyColumns closed;
    if (!writer.sql || !writer.sight.granted()) return closed;
    const auto words = sql::words(*writer.sql);
    for (const auto& [table, visible] : *writer.sight.granted())
        if (!visible.every_column && std::ranges::includes(words, sql::words(table)))
            closed[table] = closed_key_columns(db, writer.sight, table);
    return closed;
}

}  // namespace

Json guarded_write(db::Connection& db, const AgentWriter& writer, const std::function<Json(db::Connection&)>& body) {
    const Sight& sight = writer.sight;
    auto seals = seal_guard(db, writer.owner, sight.person().may("push"));
    if (!writer.capture) seals.write_back.clear();
    Refusals reasons;
    const auto authorizer =
        write_authorizer(sight, writer.sql.has_value(), std::move(seals), closed_keys(db, writer), reasons);
    try {
        // It would refuse COMMIT and ROLLBACK, which come after it.
        return db::authorized(db, authorizer, [&] { return body(db); });
    } catch (const db::Error& error) {
        const auto text = sql_error_reword(db, error, reasons, {sight, writer.sql});
        if (is_unfinished(error) || std::ranges::any_of(reasons, &Refusal::passes)) throw Unfinished(text);
        throw Error(text);
    }
}

Json agent_write(Store& store, const AgentWriter& writer, const std::function<Json(db::Connection&)>& body) {
    WriterLock lock(store, writer.sight.person().email);
    if (writer.sql && sql::words(sql::code_of(*writer.sql)).contains("delete")) lock.use_reserve();
    auto& db = lock.db();
    db::WriteTransaction transaction(db);
    const auto last_history_id = db.count("SELECT coalesce(max(id),0) FROM _tavro_history");
    Json answer = guarded_write(db, writer, body);
    if (writer.capture) writer.capture(db, writer.sight, last_history_id, answer);
    if (!writer.dry_run) transaction.commit();
    return answer;
}

Json sql_execute(const Caller& caller, std::string_view sql, const Json& parameters, WritebackCapture capture) {
    require_right(caller.person, "write");
    if (!caller.person.hidden.empty()) {
        throw Error(
            "your rights hide some tables or columns: write through `table_upsert` (values, never a SQL expression "
            "that could copy what is hidden from you).");
    }
    const Sight& sight = caller.sight();
    const AgentWriter writer{.sight = sight, .sql = sql, .capture = std::move(capture)};
    return agent_write(caller.store, writer, [&](db::Connection& db) -> Json {
        const auto rows = db::within_limits(db, db::kLongTime, [&] { return execute_once(db, sql, parameters); });
        return {{"rows_affected", rows}};
    });
}

}  // namespace tavro
