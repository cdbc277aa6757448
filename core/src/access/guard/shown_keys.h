#pragma once

#include <set>
#include <string>
#include <string_view>

#include "db/connection.h"
#include "policy/sight.h"

// Which keys a caller may write. The database refuses a key that is taken already, and so confirms a guess.
namespace tavro {

// Whether the column is shown unmasked on those rows that the caller sees.
bool sees_unmasked(const Sight& sight, const std::string& table, const std::string& column);

// The columns that belong to a unique key of which the caller does not see every column unmasked, apart from the
// system's. The caller writes none of them: a refusal would tell that another row has the same key.
std::set<std::string> closed_key_columns(db::Connection& db, const Sight& sight, const std::string& table);

// The refusal of such a column; `column` is named as the writer did.
std::string closed_key_refusal(std::string_view column);

}  // namespace tavro
