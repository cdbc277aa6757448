#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "db/connection.h"

namespace tavro::db {

// The first column of each row of a query; NULL gives the empty text.
template <typename... Args>
std::vector<std::string> texts(Connection& db, std::string_view sql, const Args&... args) {
    std::vector<std::string> values;
    for (auto& row : db.query(sql, args...)) values.push_back(row.text(0));
    return values;
}

}  // namespace tavro::db
