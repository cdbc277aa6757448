/*
 * Turns a failed statement into the sentence an agent reads next. Interruptions and refusals are
 * told by the error code or the message, the other cases by the message alone, so the prefixes
 * here must match SQLite's wording. Only a missing table leads back to the database: its purge
 * record is looked up first, and the tables are listed when there is none. Both lookups leave out
 * what is hidden from the person.
 */
#include "guard/errors.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "base/text.h"
#include "store/purged_tables.h"

namespace tavro {

namespace {

constexpr std::size_t kListedTables = 30;

std::string visible_tables(db::Connection& db, const Person& person) {
    std::vector<std::string> names;
    for (auto& row : db.query("SELECT name FROM _tavro_tables ORDER BY name")) {
        // Hidden tables do not use up the limit: of 40 tables with 15 hidden, the other 25 are all
        // listed.
        if (names.size() == kListedTables) break;
        if (!person.hides_table(row.view(0))) names.push_back(row.text(0));
    }
    return join(names, ", ");
}

std::optional<std::string> purged_table_in_error(db::Connection& db, std::string_view message, const Person& person) {
    // "no such table: main.orders" ends up as "orders". Without a colon, npos + 1 wraps to 0 and
    // the whole message is taken as the name.
    auto name = trim(message.substr(message.find(':') + 1));
    if (name.starts_with("main.")) name.remove_prefix(5);
    // A purge record would reveal that a hidden table once existed, so the caller falls back to
    // the general answer.
    if (person.hides_table(name)) return std::nullopt;
    return purged_table_record(db, name);
}

// Whether one of our own functions raised the error, or was called with too many or too few arguments.
bool is_about_our_functions(std::string_view message) {
    constexpr std::array<std::string_view, 4> kStarts = {
        "percentile(", "date_trunc:", "wrong number of arguments to function percentile",
        "wrong number of arguments to function date_trunc"};
    return std::ranges::any_of(kStarts, [&](auto start) { return message.starts_with(start); });
}

}  // namespace

// The code decides. A statement that failed inside a function of another one has only its text left.
bool is_interrupted(const db::Error& error) {
    return error.primary_code() == SQLITE_INTERRUPT || error.message() == "interrupted";
}

bool is_refused(const db::Error& error) {
    return error.primary_code() == SQLITE_AUTH || error.message().starts_with("not authorized");
}

std::string sql_error_reword(db::Connection& db, const db::Error& error, const Refusals& refusals, int seconds,
                             const Person& person) {
    const auto& message = error.message();
    if (is_interrupted(error)) {
        return fmt::format(
            "query interrupted after {} s: narrow it (filter, LIMIT, index). This is not an empty result. If the query "
            "is "
            "used often: `view_define(materialize=true)` (not yet in the core) or an index.",
            seconds);
    }
    if (is_refused(error)) {
        // With no recorded refusal there is no particular reason to name, so the general rule of
        // the connection is given.
        if (refusals.empty()) return "refused: this connection is read-only (SELECT only).";
        return "refused: " + refusal_text(refusals);
    }
    if (message.starts_with("no such table")) {
        if (auto purged = purged_table_in_error(db, message, person)) return *purged;
        return fmt::format("invalid SQL: {} — tables in this space: {}. `workspace_describe` details them.", message,
                           visible_tables(db, person));
    }
    if (message == db::kSecondStatement)
        return "one statement per call: remove the middle \";\" and send each statement in its own call.";
    if (is_about_our_functions(message)) {
        return fmt::format(
            "{} — `percentile(x, p)` takes p from 0 to 100; `date_trunc(unit, x)` takes year, quarter, month, week, "
            "day or "
            "hour.",
            message);
    }
    return "Invalid SQL: " + message;
}

}  // namespace tavro
