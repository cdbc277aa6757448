#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/text.h"
#include "db/connection.h"

// A table that a connector stream or an import recipe fills has one owner, and only that owner writes it.
namespace tavro {

// What the catalogue says of one table or view.
struct TableOwnership {
    std::string kind;  // "table" or "view"
    std::optional<std::string> owner;
    bool sealed;    // also true for an archive
    bool detached;  // the owner left: an archive that nobody writes
};
// Absent for a name that the catalogue lacks.
std::optional<TableOwnership> table_ownership(db::Connection& db, std::string_view table);
// The same for all tables and views, by name.
std::map<std::string, TableOwnership> table_ownerships(db::Connection& db);

struct SealedTable {
    // "connector:<connector>/<stream>", "import:<recipe>", "detached:<connector>/<stream>", or empty
    std::string owner;
    bool detached;            // an archive that nobody writes
    bool is_dropped = false;  // it may be any table: nobody writes it until it is gone
};

// A sealed table whose changes go back to the provider.
struct WritebackTable {
    std::string connector, stream;
    std::string state;  // "on", "requested", "stale" or "off"
    std::string approved_hash = {};
    std::optional<std::string> enabled_by = {};
};

using SealedTables = std::map<std::string, SealedTable, AsciiCaseLess>;
using WritebackTables = std::map<std::string, WritebackTable, AsciiCaseLess>;

SealedTables sealed_tables(db::Connection& db);
WritebackTables writeback_tables(db::Connection& db);

// Who may write which sealed table, as the catalogue says at one moment. Made on the connection of the transaction that
// it guards.
struct SealGuard {
    std::optional<std::string> writer;  // the owner on whose behalf the writes run; none for people and agents
    bool may_push = false;              // the person holds `push`
    SealedTables sealed;
    WritebackTables write_back;

    // The sentence that refuses this write, naming the way forward; absent when it is allowed. The action is the
    // caller's word for it: "INSERT", "UPDATE", "DELETE", "table_upsert", "import", "connector write".
    std::optional<std::string> refusal(std::string_view table, std::string_view action) const;
};

// An unreadable catalogue is an error, never an empty guard.
SealGuard seal_guard(db::Connection& db, std::optional<std::string> writer, bool may_push = false);

// The sentence that refuses a write to a sealed table by anybody but its owner.
std::string sealed_write_refusal(std::string_view table, const SealedTable& sealed, std::string_view action);

}  // namespace tavro
