#pragma once

#include <string>
#include <unordered_map>

#include "db/connection.h"

namespace tavro::db {

// Compiles each statement once, for work that repeats a few statements for many rows: compiling a write, with its
// table's triggers, takes longer than running it. It must go before its transaction ends.
class StatementCache {
  public:
    explicit StatementCache(Connection& db) : db_(db) {}

    Connection& db() { return db_; }

    // The statement before its first row, with these values for its first placeholders.
    template <typename... Args>
    Statement& bound(const std::string& sql, const Args&... args) {
        auto found = statements_.find(sql);
        if (found == statements_.end()) found = statements_.emplace(sql, db_.prepare(sql)).first;
        found->second.reset();
        return found->second.bind_all(args...);
    }

    // For a statement that gives no rows.
    template <typename... Args>
    void run(const std::string& sql, const Args&... args) {
        bound(sql, args...).step();
    }

  private:
    Connection& db_;
    std::unordered_map<std::string, Statement> statements_;
};

}  // namespace tavro::db
