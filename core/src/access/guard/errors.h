#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "db/connection.h"
#include "guard/authorizers.h"
#include "policy/sight.h"

namespace tavro {

// The caller to whom a failure is explained.
struct Asker {
    const Sight& sight;
    std::optional<std::string_view> sql;   // what the caller wrote, if it was SQL
    std::vector<std::string> opened = {};  // the tables and views that this reads, as far as SQLite got
};

// Whether an explanation may name the table: the caller sees it, or will once the policies are checked.
bool may_know_of(const Sight& sight, const std::string& table);
// Whether the name is that of a view which the person's own hidden entries close, or which is broken.
bool is_closed_view(db::Connection& db, const Person& person, const std::string& name);

// A statement that took more time, memory or space than it may, in the words for its caller. It would again.
class BeyondLimits : public Unfinished {
  public:
    using Unfinished::Unfinished;
};

// Whether a statement was ended from outside: by a limit, by the server's stop, or by a fault of the file or the disk.
bool is_unfinished(const Error& error);

// Whether it was one of the statement's own limits that ended it.
bool is_beyond_limits(const Error& error);

// Whether an authorizer denied the statement.
bool is_refused(const db::Error& error);

// Whether the error is one like "NOT NULL constraint failed: people.name", and names a column that the caller does not
// see.
bool is_about_hidden_columns(const db::Error& error, const Sight& sight);

// The column that a row has to have a value for, where the error is that it has none.
std::optional<std::string> column_without_value(const db::Error& error);

// A failed statement as the sentence that an agent reads: what was refused and why, which tables there are, how to go
// on. The connection must carry no authorizer any more.
std::string sql_error_reword(db::Connection& db, const db::Error& error, const Refusals& reasons, const Asker& asker);

// The same for a query on policy views, whose connection keeps its authorizer.
std::string policy_error_text(const db::Error& error, const InstalledViews& views);

}  // namespace tavro
