#include "catalog/row_refusal.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "db/column_types.h"
#include "db/sql.h"
#include "guard/errors.h"

namespace tavro {

namespace {

constexpr std::size_t kShownCharacters = 100;

bool is_about_the_row(const db::Error& failure) {
    return failure.primary_code() == SQLITE_CONSTRAINT || failure.primary_code() == SQLITE_MISMATCH;
}

// A check that gives NULL counts as met.
bool takes(db::Connection& db, const ColumnType& type, const db::Value& value) {
    return db.find<std::int64_t>(fmt::format("SELECT {} FROM (SELECT {} AS stored)", takes_value(type, "stored"),
                                             sql::stored_as(type.sql, "?1")),
                                 value) != 0;
}

std::optional<std::string> refusal_of(db::Connection& db, std::string_view column, const ColumnType& type,
                                      const db::Value& value) {
    if (takes(db, type, value)) return std::nullopt;
    return fmt::format("column '{}' takes {}, not '{}'", column, type.takes,
                       abridged(db::text_of(value).value_or(""), kShownCharacters));
}

std::string fault(db::Connection& db, const std::vector<VisibleField>& fields, const GivenRow& row,
                  const db::Error& failure) {
    const auto type_of = [&](const std::string& column) {
        const auto field = std::ranges::find(fields, column, &VisibleField::name);
        return field == fields.end() ? nullptr : column_type(field->type);
    };
    if (const auto column = column_without_value(failure)) {
        const auto* type = type_of(*column);
        return fmt::format("column '{}' needs a value{}", *column, type ? fmt::format(": {}", type->takes) : "");
    }
    for (std::size_t i = 0; i < row.columns.size(); ++i)
        if (const auto* type = type_of(row.columns[i]))
            if (const auto refusal = refusal_of(db, row.columns[i], *type, row.values[i])) return *refusal;
    return failure.message();
}

}  // namespace

std::optional<std::string> refused_value(db::Connection& db, std::string_view table, const Json& values) {
    for (auto& row : db.query("SELECT name, type FROM _tavro_columns WHERE table_name=?", table)) {
        const auto* type = column_type(row.view(1));
        const auto value = values.find(row.view(0));
        if (!type || value == values.end()) continue;
        if (auto refusal = refusal_of(db, row.view(0), *type, db::value_of(*value))) return refusal;
    }
    return std::nullopt;
}

void refuse_row(db::Connection& db, const Sight& sight, const std::vector<VisibleField>& fields, const GivenRow& row,
                const db::Error& failure) {
    if (!is_about_the_row(failure) || is_about_hidden_columns(failure, sight)) throw;
    throw Error(fmt::format("row {}: {}", row.number, fault(db, fields, row, failure)));
}

}  // namespace tavro
