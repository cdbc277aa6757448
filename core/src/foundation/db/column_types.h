#pragma once

#include <string>
#include <string_view>

// The types of columns as agents and connectors name them.
namespace tavro {

// What a type is in SQL, and what its columns take, for people. "{c}" stands for the quoted column in the check.
struct ColumnType {
    std::string_view word, sql, check, takes;
};
// Null for an unknown word.
const ColumnType* column_type(std::string_view word);

// The definition of one column in CREATE TABLE and ALTER TABLE. The word must be known.
std::string column_ddl(std::string_view name, std::string_view type, bool not_null = false);

}  // namespace tavro
