#pragma once

#include "base/json.h"
#include "db/connection.h"

namespace tavro::db {

// The row's columns from `first` on as an object, under their names in the statement and in its order.
inline Json named_columns(const Statement& row, int first = 0) {
    Json values = Json::object();
    for (int i = first; i < row.columns(); ++i) values[row.name(i)] = row.json(i);
    return values;
}

}  // namespace tavro::db
