#pragma once

#include "db/statement_cache.h"
#include "store/store.h"

namespace tavro {

// One of the few questions that precede nearly every call, such as who calls. They run on connections of their own,
// which keep them compiled, because that takes longer than running them. On other connections a caller's authorizer has
// SQLite compile all statements anew.
class LookUp {
  public:
    template <typename... Args>
    LookUp(Store& store, const std::string& sql, const Args&... args)
        : reader_(equipped_reader(store)), answer_(statements().bound(sql, args...)) {}
    // Ends the reading, since the connection keeps the statement.
    ~LookUp() { answer_.reset(); }
    LookUp(const LookUp&) = delete;
    LookUp& operator=(const LookUp&) = delete;

    db::Statement& operator*() { return answer_; }

  private:
    static Reader equipped_reader(Store& store);
    db::StatementCache& statements() const;

    Reader reader_;
    db::Statement& answer_;
};

}  // namespace tavro
