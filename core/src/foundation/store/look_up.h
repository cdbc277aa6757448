#pragma once

#include <memory>
#include <string>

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
        : reader_(choose_reader(store)),
          statements_(statements_of(reader_)),
          answer_(statements_->bound(sql, args...)) {}
    // Ends the reading, since the connection may keep the statement.
    ~LookUp() { answer_.reset(); }
    LookUp(const LookUp&) = delete;
    LookUp& operator=(const LookUp&) = delete;

    db::Statement& operator*() { return answer_; }
    // For further questions on the same connection.
    db::StatementCache& statements() { return *statements_; }

  private:
    using Statements = std::shared_ptr<db::StatementCache>;
    static Reader choose_reader(Store& store);
    static Statements statements_of(Reader& reader);

    Reader reader_;
    const Statements statements_;
    db::Statement& answer_;
};

}  // namespace tavro
