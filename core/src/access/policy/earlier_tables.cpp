#include "policy/earlier_tables.h"

namespace tavro {

EarlierTables::EarlierTables(db::Connection& db, const Sight& sight, std::string_view table) {
    if (sight.sees_everything()) return;
    for (auto& row : db.query("SELECT name, change_before, entry_before, run_before FROM _tavro_tables "
                              "WHERE name=?1 OR (?1='' AND kind='table')",
                              table))
        last_.emplace(row.text(0), Last{row.integer(1), row.integer(2), row.integer(3)});
}

EarlierTables::Last EarlierTables::last_before(std::string_view table) const {
    const auto found = last_.find(table);
    return found == last_.end() ? Last() : found->second;
}

void end_entries_of_table(db::Connection& db, std::string_view table) {
    db.run("UPDATE _tavro_tables SET entry_before=(SELECT max(id) FROM _tavro_outbox) WHERE name=?", table);
}

}  // namespace tavro
