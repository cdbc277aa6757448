#include "runs/kept_values.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "db/sql.h"
#include "runs/run_log.h"

namespace tavro {

namespace {

constexpr std::int64_t kManyRows = 20;

// A value of another source, or a clear one from before the column got a transform, is none to keep.
std::string value_to_keep(const StreamRun& run, const MappedColumn& column) {
    return fmt::format("iif({}, NULL, {})", column.transform ? is_of_earlier_form(run) : is_of_earlier_source(run),
                       sql::ident(column.name));
}

// Those of the columns that have a value in many rows.
std::vector<std::string> filled_columns(Store& store, const StreamRun& run, const std::vector<std::string>& columns,
                                        const std::vector<std::string>& values, std::string_view rows) {
    std::vector<std::string> filled;
    if (columns.empty()) return filled;
    const auto sql = fmt::format("SELECT count({}) FROM {} WHERE _connection=? AND _deleted_at IS NULL AND {}",
                                 join(values, "), count("), sql::ident(run.shape.target_table), rows);
    auto db = store_reader(store);
    for (auto& counts : db->query(sql, run.connection))
        for (std::size_t i = 0; i < columns.size(); ++i)
            if (counts.integer(static_cast<int>(i)) >= kManyRows) filled.push_back(columns[i]);
    return filled;
}

// Whoever gives a column another field wants none of the values from the earlier one.
bool has_values_of_its_field(Store& store, const StreamRun& run, const MappedColumn& column) {
    const auto other = last_run_of_other_field(
        *store_reader(store), {run.shape.connector, run.shape.name, run.connection}, column.name, column.path);
    return other == 0 ||
           !filled_columns(store, run, {column.name}, {value_to_keep(run, column)}, fmt::format("_import_id>{}", other))
                .empty();
}

}  // namespace

KeptValues::KeptValues(const Caller& caller, const StreamRun& run, bool reads_all, std::vector<std::string> known)
    : caller_(caller), run_(run), must_look_(reads_all), reads_all_(reads_all) {
    if (!reads_all) columns_ = std::move(known);
}

void KeptValues::leave_out(const std::vector<const MappedColumn*>& unseen, std::vector<Json>& rows) {
    if (std::exchange(must_look_, false)) {
        std::vector<std::string> columns, values;
        for (const auto* column : unseen) {
            columns.push_back(column->name);
            values.push_back(value_to_keep(run_, *column));
        }
        columns_ = filled_columns(caller_.store, run_, columns, values, "true");
        for (const auto* column : unseen)
            if (contains(columns_, column->name) && !has_values_of_its_field(caller_.store, run_, *column))
                std::erase(columns_, column->name);
    }
    std::vector<std::string> seen;
    std::erase_if(columns_, [&](const std::string& column) {
        if (std::ranges::find(unseen, column, &MappedColumn::name) != unseen.end()) return false;
        seen.push_back(column);
        return true;
    });
    empty(seen);
    for (auto& row : rows)
        for (const auto& column : columns_) row.erase(column);
}

std::vector<std::string> KeptValues::absent_fields() {
    if (!reads_all_ || columns_.empty()) return columns_;
    std::vector<std::string> values;
    for (const auto& column : columns_) values.push_back(sql::ident(column));
    auto absent = filled_columns(caller_.store, run_, columns_, values, fmt::format("_import_id={}", run_.id));
    std::erase_if(columns_, [&](const std::string& column) { return contains(absent, column); });
    empty(columns_);
    return columns_ = std::move(absent);
}

// In the rows that the run has written so far, which all came without the field.
void KeptValues::empty(const std::vector<std::string>& columns) {
    if (!columns.empty()) sealed_rows_empty(caller_, run_, columns);
}

}  // namespace tavro
