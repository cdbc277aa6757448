#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/json.h"
#include "policy/caller.h"
#include "store/backups.h"

namespace tavro {

// Drop a table or a view after a backup of the workspace; without the backup nothing is dropped. An empty table needs
// none, and one that the copy of an earlier drop holds as it is needs no other. Row history stays. The answer's
// `now_failing` names what is built on the dropped object.

Json table_drop(const Caller& caller, const std::string& name);
Json view_drop(const Caller& caller, const std::string& name);

// Drops tables after a copy of the workspace that holds all of them, while others write elsewhere.
class TableDrop {
  public:
    TableDrop(Store& store, std::string actor) : store_(store), actor_(std::move(actor)), backup_(store) {}
    // Opens the tables again that were not dropped.
    ~TableDrop();

    // Names the tables to drop, or refuses. From now on nobody writes them.
    void close(const std::function<std::vector<std::string>(db::Connection&)>& choose);
    // Makes the copy, and gives its file's name.
    std::string copy(std::string_view kind);
    // The same, unless the tables have no row, which needs no copy, or a copy of the last minute holds them as they
    // are.
    std::optional<std::string> copy_if_needed(std::string_view kind);
    // Runs the drop in one transaction.
    void drop(const std::function<void(db::Connection&)>& body);

  private:
    bool are_empty();
    bool are_held_by(const std::string& copy);

    Store& store_;
    const std::string actor_;
    BackupCopy backup_;
    std::vector<std::string> closed_;
};

// The drop itself, in the caller's transaction: the table, its view of active rows and their catalogue entries.
void drop_table(db::Connection& writer, const std::string& name);
// The same for a view, with the stored rows of a persisted one. The view need not exist.
void drop_view(Store& store, db::Connection& writer, const std::string& name);

}  // namespace tavro
