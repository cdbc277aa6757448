#include "runs/column_types.h"

#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "catalog/stream_tables.h"
#include "catalog/tables.h"

namespace tavro {

namespace {

constexpr std::string_view kText = "text", kInteger = "integer", kReal = "real";

// The text that a column of texts holds for the value.
std::string text_of(const Json& value) { return bare_text(column_value(value, kText)); }

// The number that a column of numbers gives back as this same text.
std::optional<Json> number_in(std::string_view text) {
    auto number = parse_json(text);
    return number && number->is_number() && text_of(*number) == text ? std::move(number) : std::nullopt;
}

// Absent when the column could not give the same text back.
std::optional<db::Value> retyped(const db::Value& stored, std::string_view type) {
    const auto text = text_of(db::json_of(stored));
    if (type == kText) return text;
    const auto number = number_in(text);
    if (!number) return std::nullopt;
    ValuesSeen seen;
    seen.add(*number);
    return seen.fit(type) ? std::optional(db::value_of(column_value(*number, type))) : std::nullopt;
}

// Some services write a number now as a number and now as a text.
Json with_meant_number(Json value) {
    auto number = value.is_string() ? number_in(value.text()) : std::nullopt;
    return number && !number->needs_digits() ? std::move(*number) : value;
}

bool has_place(const Json& value, std::string_view type) {
    return value.is_null() || value.is_number_integer() || (type == kReal && value.is_number());
}

}  // namespace

void ValuesSeen::add(const Json& value) {
    if (value.is_null()) return;
    any_ = true;
    if (!value.is_number() || value.needs_digits()) {
        others_ = true;
    } else if (value.is_number_integer()) {
        const auto size = std::abs(value.get<double>());
        large_ = large_ || size >= 0x1p53;  // a double holds 2^53 + 1 as 2^53
        others_ = others_ || size >= 0x1p63;
    } else {
        fractions_ = true;
    }
}

bool ValuesSeen::fit(std::string_view type) const {
    return type == kText || (!others_ && (type == kInteger ? !fractions_ : !large_));
}

std::optional<std::string_view> ValuesSeen::type() const {
    if (!any_) return std::nullopt;
    return fit(kInteger) ? kInteger : fit(kReal) ? kReal : kText;
}

bool follows_values(std::string_view type) { return type == kText || type == kInteger || type == kReal; }

void note_learned_column(db::Connection& db, std::string_view table, std::string_view column) {
    db.run("UPDATE _tavro_columns SET role='learned' WHERE table_name=? AND name=? AND role IS NULL", table, column);
}

bool give_column_type(db::Connection& db, std::string_view table, std::string_view column, std::string_view type) {
    note_learned_column(db, table, column);
    return stream_column_retype(db, table, column, type,
                                [&](const db::Value& stored) { return retyped(stored, type); });
}

FittedRows::FittedRows(const Caller& caller, const StreamRun& run, const RecordMapping& mapping, bool dry_run)
    : caller_(caller), run_(run), dry_run_(dry_run) {
    for (const auto& column : mapping.columns)
        if (column.is_learned && (column.type == kInteger || column.type == kReal))
            columns_.push_back({column.name, column.path, column.type, contains(mapping.key_columns, column.name)});
}

std::set<std::string> FittedRows::fit(std::vector<Json>& rows) {
    std::set<std::string> fields;
    for (auto& row : rows) {
        for (auto& column : columns_) {
            const auto found = row.find(column.name);
            if (column.type == kText || found == row.end()) continue;
            *found = with_meant_number(std::move(*found));
            if (has_place(*found, column.type) || (found->is_number() && widen(column, kReal)) ||
                (column.is_key && widen(column, kText)))
                continue;
            // The dry run of a change that the real one makes tells of no loss.
            if (!dry_run_) fields.insert(column.field);
            *found = nullptr;
        }
    }
    return fields;
}

// Another run of the stream may have done it already.
bool FittedRows::widen(Column& column, std::string_view type) const {
    if (dry_run_ || column.refused == type) return false;
    const auto& table = run_.shape.target_table;
    const bool done = with_writer(caller_.store, caller_.person.email, [&](db::Connection& db) {
        const auto now = type_of_column(db, table, column.name);
        return now == type || now == kText || give_column_type(db, table, column.name, type);
    });
    (done ? column.type : column.refused) = type;
    return done;
}

}  // namespace tavro
