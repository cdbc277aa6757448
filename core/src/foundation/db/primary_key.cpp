#include "db/primary_key.h"

#include <algorithm>

namespace tavro::sql {

std::vector<std::string> primary_key(std::vector<Column> columns) {
    std::erase_if(columns, [](const Column& column) { return column.key_position == 0; });
    std::ranges::sort(columns, {}, &Column::key_position);
    std::vector<std::string> names;
    for (auto& column : columns) names.push_back(std::move(column.name));
    return names;
}

}  // namespace tavro::sql
