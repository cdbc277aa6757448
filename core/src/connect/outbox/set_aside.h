#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "outbox/entry.h"

// A change that was made for another server or account than its connection leads to now waits, whole in its entry,
// until a person decides or the connection leads back. The row of an update goes back to what it was before, so that
// runs and later edits find an ordinary row. A new row stays, and is created nowhere. `connections/made_for.h` tells
// which changes these are.
namespace tavro {

// For whom the changes were made that wait on one connection.
struct OutboxSource {
    std::string connector;
    std::string connection;
    std::string made_for;  // empty for entries of an earlier build
    bool is_aside;
};
// Without those that are being sent.
std::vector<OutboxSource> sources_of_waiting_changes(db::Connection& db);

void note_source_of_changes(db::Connection& db, const OutboxSource& source, std::string_view made_for);
void set_aside_changes(db::Connection& db, const OutboxSource& source, std::string_view reason);
// The connection leads to them again.
void resume_changes(db::Connection& db, const OutboxSource& source);

// The service for which the entry was made has it, and the connection has left that service since. Its answer says
// nothing of the record that has this ID now, and a row of its own for a new record would be one of nobody's.
void complete_entry_elsewhere(db::Connection& db, const OutboxEntry& entry, const std::string& provider_id);

// By age.
std::vector<std::int64_t> entries_set_aside(db::Connection& db, std::string_view connector,
                                            std::string_view connection);
void keep_aside(db::StatementCache& sql, std::int64_t id, std::string_view reason);
// A person decides on all of the connection at once.
void refuse_set_aside(const OutboxEntry& entry);

}  // namespace tavro
