#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "db/connection.h"
#include "guard/shown_keys.h"
#include "policy/sight.h"
#include "store/people.h"
#include "store/store.h"

// The tables and columns of the catalogue, as one caller sees them.
namespace tavro {

struct VisibleField {
    std::string name;
    std::string type;  // the catalogue's word for it, else the declared SQL type in lower case
    std::string description;
    std::optional<std::string> mask = {};
};

// The columns that the caller sees, in the table's order. A table that is hidden, unknown or a view is refused with the
// list of the tables that the caller sees.
std::vector<VisibleField> visible_columns(db::Connection& db, const Sight& sight, std::string_view table);
// The same for every table that the caller sees, by name, with one statement.
std::map<std::string, std::vector<VisibleField>> visible_columns_by_table(db::Connection& db, const Sight& sight);

// The views without deleted records (`stream_active_views`) that the caller can read, by the name of their table.
std::map<std::string, std::string> visible_active_views(db::Connection& db, const Sight& sight);

// Refuses a new table, column or definition that has the name of one which the caller does not see.
[[noreturn]] void refuse_taken_name(std::string_view name);

// Refuses to define or drop a view whose name belongs to that of a stream table's active rows.
void refuse_active_view(db::Connection& db, const Sight& sight, std::string_view view);

// Refuses any change to a table that decides who sees what is kept from the caller (Sight::decides): writing, extending
// or dropping it, or giving its name to something new.
void refuse_deciding_table(const Sight& sight, std::string_view table);

// Refuses a value of the caller's own for a column that they see through a keyed mask: they would read it back in its
// masked form, which tells them where the same value is stored. `number` names the row in the refusal.
void refuse_keyed_column(const Sight& sight, const std::string& table, const std::string& column, std::size_t number);

// Refuses columns that are no unique key of the table, since they may find several rows. A caller under an access
// policy must also see the key unmasked: what they give for it would be a guess, and the answer would tell the right
// one.
void require_row_key(db::Connection& db, const Sight& sight, const std::string& table,
                     const std::vector<std::string>& columns);

// The names of fields, and of whatever else has one.
template <typename Named>
std::vector<std::string> names_of(const std::vector<Named>& list) {
    std::vector<std::string> names;
    for (const auto& named : list) names.push_back(named.name);
    return names;
}

}  // namespace tavro
