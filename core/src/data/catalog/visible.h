#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "db/connection.h"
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

// In the table's order. A table that is hidden, unknown or a view is refused with the list of those that the caller
// sees.
std::vector<VisibleField> visible_columns(db::Connection& db, const Sight& sight, std::string_view table);

// For whoever gives a new table, column or definition the name of one that they do not see.
[[noreturn]] void refuse_taken_name(std::string_view name);

std::vector<std::string> names_of(const std::vector<VisibleField>& fields);

}  // namespace tavro
