#include "defs/drops.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <algorithm>
#include <set>

#include "base/text.h"
#include "catalog/stream_tables.h"
#include "catalog/tables.h"
#include "catalog/visible.h"
#include "db/setting.h"
#include "db/sql.h"
#include "defs/visible_definitions.h"
#include "policy/review_tasks.h"
#include "seal/closed_tables.h"
#include "seal/seal_guard.h"
#include "store/dependencies.h"
#include "store/layout.h"
#include "store/unread_tables.h"
#include "store/versions.h"

namespace tavro {

namespace {

// Refuses an object that is hidden from the person with the same words as an unknown one.
TableOwnership known_object(db::Connection& db, const Sight& sight, VisibleDefinitions& visible,
                            const std::string& name) {
    if (const auto found = seen_object(db, sight, visible, name)) return *found;
    throw Error(fmt::format("'{}' is not a declared object of this space", name));
}

void forget_object(db::Connection& writer, const std::string& name) {
    writer.run("DELETE FROM _tavro_matviews WHERE name=?", name);
    writer.run("DELETE FROM _tavro_tables WHERE name=?", name);
    writer.run("DELETE FROM _tavro_columns WHERE table_name=?", name);
    forget_dependencies(writer, {"view", name});
}

// What is built on the object and fails without it, as far as the person knows of it.
Json known_dependents(Store& store, VisibleDefinitions& visible, const std::string& name) {
    const auto dependents = dependents_of(*store_reader(store), {name});
    Json labels = Json::array();
    for (const std::string kind : {"question", "check", "view"})
        for (const auto& definition : dependents)
            if ((definition.is_view() ? "view" : definition.kind) == kind && visible.contains_definition(definition))
                labels.push_back(fmt::format("{}:{}", kind, definition.name));
    return labels;
}

void refuse_hidden_rows(const Sight& sight, const std::string& table) {
    if (!sight.sees_every_row(table))
        throw Error(
            fmt::format("refused: your access policy shows you only some rows of '{}', and the others would go with "
                        "them: somebody who sees every row drops it",
                        table));
}

bool is_same_answer(db::Statement a, db::Statement b) {
    if (a.columns() != b.columns()) return false;
    while (a.step()) {
        if (!b.step()) return false;
        for (int i = 0; i < a.columns(); ++i)
            if (a.value(i) != b.value(i)) return false;
    }
    return !b.step();
}

// Whether two workspaces hold the table with the same rows, the same form and the same description. No number of
// changes tells this, because not every change of a table is counted.
bool is_same_table(db::Connection& a, db::Connection& b, const std::string& table) {
    const std::string queries[] = {
        "SELECT type, name, sql FROM sqlite_master WHERE tbl_name=? COLLATE NOCASE ORDER BY type, name",
        "SELECT * FROM _tavro_tables WHERE name=?",
        "SELECT * FROM _tavro_columns WHERE table_name=? ORDER BY name",
        "SELECT * FROM _tavro_meaning WHERE tbl=?",
        fmt::format("SELECT _rowid_, * FROM {} WHERE ? IS NOT NULL ORDER BY _rowid_", sql::ident(table)),
    };
    return std::ranges::all_of(queries, [&](const auto& query) {
        auto one = a.prepare(query), other = b.prepare(query);
        one.bind_all(table);
        other.bind_all(table);
        return is_same_answer(std::move(one), std::move(other));
    });
}

struct Drop {
    std::string_view action;
    void (*check)(const TableOwnership&, const std::string& name);
    void (*drop)(Store&, db::Connection&, const std::string& name);
    bool loses_rows;
};

std::optional<std::string> drop_after_backup(const Caller& caller, VisibleDefinitions& visible, const std::string& name,
                                             const Drop& kind) {
    // Policies may change while the copy is made.
    const auto check = [&](db::Connection& db) {
        const Caller now(caller);
        kind.check(known_object(db, now.sight(), visible, name), name);
        refuse_active_view(db, now.sight(), name);
        refuse_deciding_table(now.sight(), name);
        if (kind.loses_rows) refuse_hidden_rows(now.sight(), name);
        refuse_view_of_others(db, now, name);
    };
    const auto drop = [&](db::Connection& db) {
        check(db);
        kind.drop(caller.store, db, name);
    };
    if (!kind.loses_rows) {
        check(*store_reader(caller.store));
        const auto backup = backup_before_view_drop(caller.store, name);
        WriterLock writer(caller.store, caller.person.email);
        writer.use_reserve();
        in_one_transaction(writer, drop);
        return backup.filename();
    }
    TableDrop table(caller.store, caller.person.email);
    table.close([&](db::Connection& db) {
        check(db);
        return std::vector{name};
    });
    auto backup = table.copy_if_needed("before-drop-" + name);
    table.drop(drop);
    return backup;
}

Json drop_object(const Caller& caller, const std::string& name, const Drop& kind) {
    require_right(caller.person, "schema");
    require_right(caller.person, "destructive");
    VisibleDefinitions visible(caller);
    // They are listed before the drop, because whoever may know of them cannot be judged afterwards.
    Json now_failing = known_dependents(caller.store, visible, name);
    auto backup = drop_after_backup(caller, visible, name, kind);
    // A copy of an earlier drop bears the name of what somebody else dropped.
    if (backup && !backup->starts_with(fmt::format("before-drop-{}-", name)) && !caller.sight().sees_everything())
        backup = backup_name_without_object(*backup);
    record_audit(caller.store, caller.person.email, kind.action, "ok", name);
    return {{"dropped", name},
            {"backup", or_null(backup)},
            {"history_kept", true},
            {"now_failing", std::move(now_failing)}};
}

void check_table(const TableOwnership& entry, const std::string& name) {
    if (entry.kind == "view") throw Error(fmt::format("'{}' is a view: use view_drop", name));
    constexpr std::string_view kRecipe = "import:";
    const auto owner = entry.owner.value_or("");
    if (entry.sealed && !entry.detached && owner.starts_with(kRecipe)) {
        throw Error(
            fmt::format("'{0}' is a sealed table that the recipe '{1}' fills. Take the recipe away first "
                        "(`import_recipe_save(name='{1}', remove=true)`), or save it for another table: that frees "
                        "this one, and it can be dropped.",
                        name, owner.substr(kRecipe.size())));
    }
    if (entry.sealed && !entry.detached) {
        throw Error(fmt::format(
            "'{}' is a sealed table owned by {}: dropping it would leave its tool without a table and break what is "
            "built on it. Use `connector_detach` (it lists the dependents first; keep = frozen archive, purge = backup "
            "then drop).",
            name, owner));
    }
}

void check_view(const TableOwnership& entry, const std::string& name) {
    if (entry.kind != "view") throw Error(fmt::format("'{}' is a table: use table_drop", name));
}

}  // namespace

void TableDrop::close(const std::function<std::vector<std::string>(db::Connection&)>& choose) {
    WriterLock writer(store_, actor_);
    auto tables = choose(writer.db());
    close_tables(writer.db(), tables);
    closed_ = std::move(tables);
}

std::string TableDrop::copy(std::string_view kind) {
    backup_.begin();
    return backup_.finish(kind).filename();
}

std::optional<std::string> TableDrop::copy_if_needed(std::string_view kind) {
    if (are_empty()) return std::nullopt;
    auto earlier = copy_of_last_minute(store_);
    if (earlier && are_held_by(*earlier)) return earlier;
    return copy(kind);
}

bool TableDrop::are_empty() {
    auto db = store_reader(store_);
    return std::ranges::none_of(closed_, [&](const auto& table) {
        return db->count(fmt::format("SELECT EXISTS(SELECT 1 FROM {})", sql::ident(table)));
    });
}

bool TableDrop::are_held_by(const std::string& copy) try {
    auto held = db::Connection::reader(backup_folder(store_) / copy);
    apply_key(held, store_.key_hex());
    auto now = store_reader(store_);
    return std::ranges::all_of(closed_, [&](const auto& table) { return is_same_table(*now, held, table); });
} catch (const db::Error&) {
    // Such as a table without row numbers. It gets a copy of its own.
    return false;
}

void TableDrop::drop(const std::function<void(db::Connection&)>& body) {
    WriterLock writer(store_, actor_);
    writer.use_reserve();
    in_one_transaction(writer, [&](db::Connection& db) {
        for (const auto& table : closed_) {
            if (!closed_tables(db).contains(table))
                throw Error(fmt::format("'{}' was replaced while the copy was made: nothing was dropped", table));
        }
        body(db);
    });
    closed_.clear();
}

TableDrop::~TableDrop() {
    if (closed_.empty()) return;
    try {
        WriterLock writer(store_, actor_);
        for (const auto& table : closed_) open_table(writer.db(), table);
    } catch (const std::exception& error) {
        spdlog::error("{} cannot be written until the next start: {}", join(closed_, ", "), error.what());
    }
}

// Whatever drops a table of the workspace goes through here. (TableDrops.*)
void drop_table(db::Connection& writer, const std::string& name) {
    open_table(writer, name);
    stream_active_view_drop(writer, name);
    {
        // The copy and the history keep what the table held.
        const db::WithoutOverwriting quickly(writer);
        writer.run("DROP TABLE " + sql::ident(name));
    }
    // A new table of this name may lack a column that the files and what was computed from this one tell of.
    writer.run("UPDATE _tavro_imports SET table_name=NULL WHERE table_name=?", name);
    for (const std::string answers : {"_tavro_matviews", "_tavro_check_results"})
        writer.run(fmt::format("UPDATE {} SET versions=NULL WHERE versions IS NOT NULL AND {}", answers,
                               was_computed_from({name})));
    forget_meaning_definition(writer, name);
    forget_object(writer, name);
}

void drop_view(Store& store, db::Connection& writer, const std::string& name) {
    writer.run("DROP VIEW IF EXISTS main." + sql::ident(name));
    discard_table(store, writer, stored_table_name(name));
    forget_object(writer, name);
}

Json table_drop(const Caller& caller, const std::string& name) {
    const auto drop = [](Store&, db::Connection& writer, const std::string& table) { drop_table(writer, table); };
    const auto broken_before = broken_policies(*store_reader(caller.store));
    Json answer = drop_object(caller, name, {"table_drop", check_table, drop, true});
    if (!caller.sees_everything()) return answer;
    for (const auto& broken : broken_policies(*store_reader(caller.store)))
        if (std::ranges::find(broken_before, broken) == broken_before.end())
            answer["now_failing"].push_back("policy:" + broken.first);
    return answer;
}

Json view_drop(const Caller& caller, const std::string& name) {
    return drop_object(caller, name, {"view_drop", check_view, drop_view, false});
}

}  // namespace tavro
