#pragma once

#include <optional>
#include <string>

#include "db/connection.h"
#include "policy/sight.h"

namespace tavro {

enum class Seal {
    none,     // people write the table
    owner,    // its owner alone does
    archive,  // nobody does
};

// The one way to give an existing table another owner, or none, and another seal. When the table holds rows, and people
// lose it to an owner or get it back, the caller must see all of it and hold `destructive`.
void set_table_owner(db::Connection& db, const Sight& sight, const std::string& table,
                     const std::optional<std::string>& owner, Seal seal);

}  // namespace tavro
