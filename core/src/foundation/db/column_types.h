#pragma once

#include <string>
#include <string_view>

// The types of columns as agents and connectors name them.
namespace tavro {

// What a type is in SQL, and what its columns take, for people. "{c}" stands for the quoted column in the conditions.
struct ColumnType {
    // Every table keeps the checks with which it was created, so their texts never change.
    std::string_view word, sql, check, takes;
    // What the check lets pass without need, and the table's triggers refuse (catalog/history.h).
    std::string_view rule = "true";
};
// Null for an unknown word.
const ColumnType* column_type(std::string_view word);

// Whether a column of that type takes a value, as SQL over an expression for it.
std::string takes_value(const ColumnType& type, std::string_view value);

// The definition of one column in CREATE TABLE and ALTER TABLE. The word must be known.
std::string column_ddl(std::string_view name, std::string_view type, bool not_null = false);

}  // namespace tavro
