/*
 * Drops tables and views on request, with a backup taken first. Both public calls go through
 * drop_after_backup, which takes the writer lock, looks up the declared object, lets a check
 * refuse it, makes the backup and then drops in a transaction. Table and view differ only in the
 * check and drop functions they pass in. The reply lists the questions, checks and views that
 * still name what is gone.
 */
#include "defs/drops.h"

#include <fmt/format.h>

#include "base/text.h"
#include "catalog/stream_tables.h"
#include "db/sql.h"
#include "seal/seal_guard.h"
#include "store/backups.h"
#include "store/dependencies.h"

namespace tavro {

namespace {

void forget_object(db::Connection& writer, const std::string& name) {
    writer.run("DELETE FROM _tavro_matviews WHERE name=?", name);
    writer.run("DELETE FROM _tavro_tables WHERE name=?", name);
    writer.run("DELETE FROM _tavro_columns WHERE table_name=?", name);
    forget_dependencies(writer, {"view", name});
}

// Drops both the view and the table that stored_table_name gives for it; IF EXISTS lets either one
// be absent.
void drop_view(db::Connection& writer, const std::string& name) {
    writer.run("DROP VIEW IF EXISTS " + sql::ident(name));
    writer.run("DROP TABLE IF EXISTS " + sql::ident(stored_table_name(name)));
    forget_object(writer, name);
}

// There is no IF EXISTS here, so a declared table that is missing from the database is an error.
void drop_table(db::Connection& writer, const std::string& name) {
    stream_active_view_drop(writer, name);
    writer.run("DROP TABLE " + sql::ident(name));
    forget_object(writer, name);
}

// The copy and the drop under one lock, so that no row is written in between and lost.
std::filesystem::path drop_after_backup(Store& store, const Person& person, const std::string& name,
                                        void (*check)(const TableOwnership&, const std::string& name),
                                        void (*drop)(db::Connection&, const std::string& name)) {
    WriterLock writer(store, person.email);
    const auto entry = table_ownership(writer.db(), name);
    if (!entry) throw Error(fmt::format("'{}' is not a declared object of this space", name));
    // Runs before the backup, so a refused drop costs no copy.
    check(*entry, name);
    const auto backup = backup_held_writer(store, writer.db(), "before-drop-" + name);
    // The drop takes several statements, and the object and its catalog rows must go together. If
    // one of them throws, commit is not reached.
    db::Transaction transaction(writer.db());
    drop(writer.db(), name);
    transaction.commit();
    return backup;
}

// "question:x", "check:y", "view:z": whatever has the name among the words of its SQL.
Json now_failing(Store& store, const std::string& name) {
    Json failing = Json::array();
    auto db = store_reader(store);
    for (auto& row : db->query("SELECT 'question:'||name, base FROM _tavro_questions UNION ALL "
                               "SELECT 'check:'||name, sql FROM _tavro_checks UNION ALL "
                               "SELECT 'view:'||name, sql FROM sqlite_master WHERE type='view'")) {
        // This compares words and does not parse the SQL, so a column or alias with the same name
        // is listed too.
        if (sql::words(row.view(1)).contains(ascii_lower(name))) failing.push_back(row.text(0));
    }
    return failing;
}

Json dropped(Store& store, const Person& person, const std::string& name, const std::filesystem::path& backup,
             std::string_view action) {
    store_audit(store, person.email, action, "ok", name);
    return {{"dropped", name},
            {"backup", backup.filename().string()},
            {"history_kept", true},
            {"now_failing", now_failing(store, name)}};
}

void check_table(const TableOwnership& entry, const std::string& name) {
    if (entry.kind == "view") throw Error(fmt::format("'{}' is a view: use view_drop", name));
    // Once detached, a sealed table may be dropped like any other table.
    if (entry.sealed && !entry.detached) {
        throw Error(fmt::format(
            "'{}' is a sealed table owned by {}: dropping it would leave its tool without a table and break what is "
            "built on it. Use `connector_detach` (it lists the dependents first; keep = frozen archive, purge = backup "
            "then drop).",
            name, entry.owner.value_or("")));
    }
}

void check_view(const TableOwnership& entry, const std::string& name) {
    if (entry.kind != "view") throw Error(fmt::format("'{}' is a table: use table_drop", name));
}

}  // namespace

Json table_drop(Store& store, const Person& person, const std::string& name) {
    require_right(person, "schema");
    require_right(person, "destructive");
    // The drop runs while the arguments are evaluated, so dropped writes its audit entry and looks
    // for failing objects only after the commit. A refusal or an error skips both.
    return dropped(store, person, name, drop_after_backup(store, person, name, check_table, drop_table), "table_drop");
}

Json view_drop(Store& store, const Person& person, const std::string& name) {
    require_right(person, "schema");
    require_right(person, "destructive");
    return dropped(store, person, name, drop_after_backup(store, person, name, check_view, drop_view), "view_drop");
}

}  // namespace tavro
