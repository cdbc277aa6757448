#include "writeback/masked_values.h"

namespace tavro {

namespace {

Json key_object(const RowKey& row) { return {{"_source_id", row.source_id}, {"_connection", row.connection}}; }

}  // namespace

MaskedValues::MaskedValues(const Caller& caller, const std::string& table, std::vector<BlindWrite>& blind_writes)
    : table_(table), blind_writes_(blind_writes) {
    if (caller.sight().bound_by_policy())
        stored_.emplace(caller, table, std::vector<std::string>{"_source_id", "_connection"});
}

bool MaskedValues::hides(const RowKey& row) { return stored_ && stored_->hides(key_object(row)); }

void MaskedValues::check(std::size_t number, const RowKey& row, const Json& values) {
    if (!stored_) return;
    stored_->refuse_masked_values(number, key_object(row), values);
    if (auto masked = stored_->masked_columns(values); !masked.empty())
        blind_writes_.push_back({table_, row, std::move(masked)});
}

}  // namespace tavro
