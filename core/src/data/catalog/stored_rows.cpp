#include "catalog/stored_rows.h"

#include <fmt/format.h>

#include "base/text.h"
#include "catalog/visible.h"
#include "db/limits.h"
#include "db/sql.h"
#include "guard/read.h"
#include "policy/views.h"

namespace tavro {

namespace {

std::string key_condition(const Names& keys) {
    Names conditions;
    for (const auto& key : keys)
        conditions.push_back(fmt::format("t.{} IS ?{}", sql::ident(key), conditions.size() + 1));
    return join(conditions, " AND ");
}

Names column_names(const db::Statement& statement) {
    Names names;
    for (int i = 0; i < statement.columns(); ++i) names.push_back(statement.name(i));
    return names;
}

// Whether the value is what answers show of the stored one, and not the stored one itself.
bool is_shortened(const db::Value& given, const db::Value& stored) {
    return given != stored && may_be_shortened(given) && db::json_of(given) == shown_value(stored);
}

}  // namespace

StoredRows::StoredRows(const Caller& caller, const std::string& table, Names key_columns)
    : key_columns_(std::move(key_columns)),
      sight_(caller.sight()),
      table_(table),
      reader_(reader_with_policy_functions(caller.store, caller.person.email)),
      shown_(prepare(select_as_shown(caller.person, caller.policy(), table, key_condition(key_columns_)))),
      stored_(reader_->prepare(fmt::format("SELECT {} FROM main.{} AS t WHERE {}", sql::idents(column_names(shown_)),
                                           sql::ident(table), key_condition(key_columns_)))) {}

void StoredRows::refuse_masked_values(std::size_t number, const Json& key, const Json& values) {
    if (!find(shown_, key)) return;
    const auto masked = masked_columns(values);
    for (int i = 0; i < shown_.columns(); ++i) {
        const auto column = shown_.name(i);
        if (!contains(masked, column)) continue;
        const auto given = db::value_of(member(values, column)), shown = shown_.value(i);
        if (given == shown || is_shortened(given, shown)) {
            throw Error(
                fmt::format("row {}: column '{}' holds what you were shown, and a mask may have made that: leave the "
                            "column out, so that the real value stays",
                            number, column));
        }
    }
}

Names StoredRows::masked_columns(const Json& values) const {
    Names masked;
    for (const auto& [column, value] : values.items())
        if (!sees_unmasked(sight_, table_, column)) masked.push_back(column);
    return masked;
}

db::Statement StoredRows::prepare(const std::string& sql) {
    return db::within_limits(*reader_, db::kLongTime, [&] { return reader_->prepare(sql); });
}

bool StoredRows::find(db::Statement& statement, const Json& key) {
    statement.reset();
    int index = 0;
    for (const auto& column : key_columns_) statement.bind(++index, member(key, column));
    return db::within_limits(*reader_, db::kLongTime, [&] { return statement.step(); });
}

void refuse_shortened_value(db::Connection& db, const Sight& sight, const std::string& table, const GivenValue& given) {
    const auto& column = given.column;
    // Of a masked column the refusal would confirm a guess, and `StoredRows` compares what the mask shows.
    if (!may_be_shortened(given.value) || !sees_unmasked(sight, table, column)) return;
    auto stored = db.prepare(fmt::format("SELECT {} FROM {} WHERE _rowid_=?", sql::ident(column), sql::ident(table)));
    stored.bind(1, given.row);
    if (!stored.step() || !is_shortened(given.value, stored.value(0))) return;
    throw Error(fmt::format(
        "row {0}: column '{1}' holds only what answers show of the stored value, and the rest would be lost: "
        "leave the column out, or read a long text in parts, such as `substr({1}, 2001, 2000)`",
        given.number, column));
}

}  // namespace tavro
