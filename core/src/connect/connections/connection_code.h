#pragma once

#include <string>
#include <string_view>

#include "db/connection.h"

namespace tavro {

inline constexpr std::size_t kLongestConnectionCode = 41;

// The code that a label asks for: "Cœur d'équipe (Nord)" gives "Coeur_d_equipe_Nord". Empty when the label has no
// letter or digit that a code can hold. The desktop window shows this code while the label is typed, by a rule of its
// own in apps/desktop/ui/connections.js; one table in tests/window tests both.
std::string code_of_label(std::string_view label);

// The stored code that differs from `code` in letter case at most, else `code` itself. Agents may name a code in any
// case, so two connections of one connector must differ by more than that.
std::string code_as_stored(db::Connection& db, std::string_view connector, std::string_view code);

}  // namespace tavro
