#include "catalog/row_refusal.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "catalog/tables.h"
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
    return db.find<std::int64_t>(fmt::format("SELECT {} FROM (SELECT {} AS stored)",
                                             replace_all(type.check, "{c}", "stored"), sql::stored_as(type.sql, "?1")),
                                 value) != 0;
}

std::string fault(db::Connection& db, const std::vector<VisibleField>& fields, const GivenRow& row) {
    for (std::size_t i = 0; i < row.columns.size(); ++i) {
        const auto field = std::ranges::find(fields, row.columns[i], &VisibleField::name);
        const auto* type = field == fields.end() ? nullptr : column_type(field->type);
        if (type && !takes(db, *type, row.values[i])) {
            return fmt::format("column '{}' takes {}, not '{}'", row.columns[i], type->takes,
                               abridged(db::text_of(row.values[i]).value_or(""), kShownCharacters));
        }
    }
    return {};
}

}  // namespace

void refuse_row(db::Connection& db, const Sight& sight, const std::vector<VisibleField>& fields, const GivenRow& row,
                const db::Error& failure) {
    if (!is_about_the_row(failure) || is_about_hidden_columns(failure, sight)) throw;
    const auto reason = fault(db, fields, row);
    throw Error(fmt::format("row {}: {}", row.number, reason.empty() ? failure.message() : reason));
}

}  // namespace tavro
