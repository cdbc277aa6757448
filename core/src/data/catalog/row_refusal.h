#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "catalog/visible.h"
#include "db/connection.h"
#include "policy/sight.h"

namespace tavro {

// The sentence about the first of these values, by column, that the table does not take; absent when it takes them all.
std::optional<std::string> refused_value(db::Connection& db, std::string_view table, const Json& values);

// A row that somebody gave for a table.
struct GivenRow {
    std::size_t number;
    const std::vector<std::string>& columns;
    const std::vector<db::Value>& values;
};

// Throws the failure of writing a row on, from where it is caught. When the row itself is at fault, the sentence names
// it, with the column and the value that the table does not take.
[[noreturn]] void refuse_row(db::Connection& db, const Sight& sight, const std::vector<VisibleField>& fields,
                             const GivenRow& row, const db::Error& failure);

}  // namespace tavro
