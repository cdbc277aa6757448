#pragma once

#include <string>
#include <vector>

#include "base/json.h"

namespace tavro {

struct ToolColumn {
    std::string name;
    std::string member;  // of the records
};

// The columns that tell all of these records apart: one where that is enough, else the fewest of the first that do so
// together. A column that looks like a key goes before one whose values may change. Empty when there are none.
std::vector<std::string> choose_key(const std::vector<ToolColumn>& columns, const std::vector<Json>& records);

}  // namespace tavro
