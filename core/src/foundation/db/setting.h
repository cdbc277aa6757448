#pragma once

#include <fmt/format.h>

#include <string>
#include <string_view>

#include "db/connection.h"

namespace tavro::db {

// Gives a PRAGMA of the connection another value for as long as this object lives.
class Setting {
  public:
    Setting(Connection& db, std::string_view name, std::string_view value, std::string_view usual)
        : db_(db), usual_(fmt::format("PRAGMA {}={}", name, usual)) {
        db.batch(fmt::format("PRAGMA {}={}", name, value));
    }
    ~Setting() { sqlite3_exec(db_.handle(), usual_.c_str(), nullptr, nullptr, nullptr); }
    Setting(const Setting&) = delete;
    Setting& operator=(const Setting&) = delete;

  private:
    Connection& db_;
    const std::string usual_;
};

// SQLCipher overwrites whatever is deleted, which takes ten times as long as the drop of a table itself. This is for
// rows that a copy, the history or another table holds all the same.
class WithoutOverwriting : public Setting {
  public:
    explicit WithoutOverwriting(Connection& db) : Setting(db, "secure_delete", "FAST", "ON") {}
};

}  // namespace tavro::db
