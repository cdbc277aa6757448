#include "policy/earlier_tables.h"

#include <limits>

namespace tavro {

namespace {

// No log comes near this number, and one may still add to it.
constexpr std::int64_t kWholeLog = std::numeric_limits<std::int64_t>::max() / 2;

}  // namespace

EarlierTables::EarlierTables(db::Connection& db, const Sight& sight, std::string_view table)
    : sees_all_(sight.sees_everything()) {
    if (sees_all_) return;
    for (auto& row : db.query("SELECT name, change_before, entry_before, run_before FROM _tavro_tables "
                              "WHERE kind='table' AND ?1 IN ('', name)",
                              table))
        last_.emplace(row.text(0), Last{row.integer(1), row.integer(2), row.integer(3)});
}

EarlierTables::Last EarlierTables::last_before(std::string_view table) const {
    if (sees_all_) return {};
    const auto found = last_.find(table);
    return found == last_.end() ? Last{kWholeLog, kWholeLog, kWholeLog} : found->second;
}

void end_entries_of_table(db::Connection& db, std::string_view table) {
    db.run("UPDATE _tavro_tables SET entry_before=(SELECT max(id) FROM _tavro_outbox) WHERE name=?", table);
}

}  // namespace tavro
