#include "runs/kept_values.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "db/sql.h"
#include "outbox/bindings.h"

namespace tavro {

namespace {

// A field that so few records had may well be empty in all of them.
constexpr std::int64_t kManyRows = 20;

}  // namespace

KeptValues::KeptValues(const Caller& caller, const StreamRun& run, const StreamProgress& before)
    : caller_(caller), run_(run), before_(before), absent_(before.records.absent_fields) {}

void KeptValues::leave_out(const std::vector<const MappedColumn*>& unseen, std::vector<Json>& rows) {
    if (std::exchange(must_look_, false)) look(unseen);
    std::vector<std::string> seen;
    for (auto* columns : {&absent_, &unlisted_})
        std::erase_if(*columns, [&](const std::string& column) {
            if (std::ranges::find(unseen, column, &MappedColumn::name) != unseen.end()) return false;
            seen.push_back(column);
            return true;
        });
    // The rows that the run has written so far all came without the field.
    if (!seen.empty()) sealed_rows_empty(caller_, run_, seen);
    for (auto& row : rows)
        for (const auto* columns : {&absent_, &unlisted_})
            for (const auto& column : *columns) row.erase(column);
}

// A few changed records may well have no value, so only a run that reads all finds that a field is gone.
void KeptValues::look(const std::vector<const MappedColumn*>& unseen) {
    const auto& fields = before_.records.fields;
    if (before_.begins_anew()) absent_.clear();
    for (const auto* column : unseen) {
        const Json given = fields.is_null() ? Json(kAlwaysGiven) : member(fields, column->path);
        if ((given == kAlwaysGiven || given == kGone) && before_.begins_anew() && rows_with_value(*column) >= kManyRows)
            absent_.push_back(column->name);
        if (given.is_null() && run_.shape.write && contains(writable_columns(run_.shape), column->name) &&
            (run_.earlier_source == 0 || rows_with_value(*column) > 0))
            unlisted_.push_back(column->name);
    }
}

// A value of another source, or a clear one from before the column got a transform, is none to keep.
std::int64_t KeptValues::rows_with_value(const MappedColumn& column) const {
    const auto sql = fmt::format(
        "SELECT count(*) FROM {} WHERE _connection=? AND _deleted_at IS NULL AND {} IS NOT NULL AND {} IS NOT true",
        sql::ident(run_.shape.target_table), sql::ident(column.name),
        column.transform ? is_of_earlier_form(run_) : is_of_earlier_source(run_));
    return store_reader(caller_.store)->count(sql, run_.connection);
}

}  // namespace tavro
