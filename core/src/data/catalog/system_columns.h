#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace tavro {

// A column that every stream table carries besides the mapped ones. The plain tables of agents have `_import_id`,
// `_loaded_at` and `_updated_at`.
struct SystemColumn {
    std::string_view name;
    std::string_view created_as;  // its SQL type in CREATE TABLE
    std::string_view added_as;    // in ALTER TABLE, which takes constant defaults only
    std::string_view type;        // its type word in the catalogue
    std::string_view description;
};

// In the order of a created table. `_raw` comes last and only for a stream that keeps the provider's record.
std::span<const SystemColumn> system_columns(bool raw);

// What the catalogue records of a column besides its type: `_raw` identifies people.
std::optional<std::string> column_role(std::string_view name);

}  // namespace tavro
