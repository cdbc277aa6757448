/*
 * Takes a connector out of service, by freezing its tables as an archive or by dropping them after
 * a backup, and deletes the connector itself if asked. A survey of tables and dependents comes
 * first; without confirmation it is the answer, and nothing changes. With confirmation,
 * `keep_tables` or `drop_tables` does the work, and each refuses if the version is no longer the
 * surveyed one. The definitions that the person may know of are gathered before any table goes,
 * and they filter each list of dependents, missing sources and refreshed masters. Cached tokens
 * are dropped only after the database has changed.
 */
#include "connectors/detach.h"

#include <fmt/format.h>

#include <set>

#include "catalog/visible.h"
#include "connections/connection_changes.h"
#include "connections/connections.h"
#include "connectors/owned_tables.h"
#include "db/connection.h"
#include "db/sql.h"
#include "definitions/whole_sight.h"
#include "defs/drops.h"
#include "defs/views.h"
#include "defs/visible_definitions.h"
#include "guard/row_count.h"
#include "outbox/bindings.h"
#include "outbox/resolutions.h"
#include "sign_in/live_connectors.h"
#include "store/purged_tables.h"

namespace tavro {

namespace {

using Names = std::vector<std::string>;

// Each kind of definition with the name of its list in the answer.
constexpr std::pair<std::string_view, const char*> kDependentLists[] = {
    {"view", "views"}, {"matview", "masters_persisted_views"}, {"question", "questions"}, {"check", "checks"}};

// `sealed` serves only the answer; the steps that change tables look up the ownership again and
// use `stream` alone.
struct OwnTable {
    StreamSpec stream;
    bool sealed;
};
using OwnTables = std::vector<OwnTable>;

// A table of another owner, a plain one that somebody made under the name of a purged table, and a view are never
// touched, whatever the specification names.
OwnTables own_tables(db::Connection& db, const Connector& connector) {
    OwnTables tables;
    for (const auto& stream : connector.spec.streams) {
        const auto found = table_ownership(db, stream.target_table);
        if (!found || found->kind != "table") continue;
        // The archive owner counts too, so a table that was kept by an earlier detach can still be
        // purged.
        if (found->owner == stream.owner() || found->owner == stream.archive_owner())
            tables.push_back({stream, found->sealed});
    }
    return tables;
}

Json table_list(Store& store, const OwnTables& tables) {
    Json list = Json::array();
    const ListCountingTime time;
    // The rows are counted with full sight. This relies on `connector_detach` having already
    // required that the person sees the whole connector.
    const auto all_seeing = Caller::administrator(store);
    for (const auto& [stream, sealed] : tables) {
        const auto& table = stream.target_table;
        // An ownership record can be there without its table; that gives 0 rows instead of a
        // failed count.
        const auto rows = sql::table_exists(*store_reader(store), table)
                              ? count_rows(all_seeing, table, {.time = time.of_next()}).told()
                              : Json(0);
        list.push_back({{"table", table}, {"stream", stream.name}, {"rows", rows}, {"sealed", sealed}});
    }
    return list;
}

// The definitions that the person may be told of. They are found before a purge, after which their SQL no longer
// compiles and cannot be judged.
using KnownDefinitions = std::set<Definition>;
KnownDefinitions known_definitions(const Caller& caller) {
    KnownDefinitions known;
    VisibleDefinitions visible(caller);
    auto db = store_reader(caller.store);
    // A definition has a row for each thing it depends on, so DISTINCT has each of them judged
    // once.
    for (auto& row : db->query("SELECT DISTINCT kind, object FROM _tavro_deps"))
        if (const Definition definition{row.text(0), row.text(1)}; visible.contains_definition(definition))
            known.insert(definition);
    return known;
}

Json dependent_lists(db::Connection& db, const KnownDefinitions& known, std::string_view connector,
                     const OwnTables& tables) {
    std::set<std::string> names;
    for (const auto& table : tables) names.insert(table.stream.target_table);
    const auto dependents = dependents_of(db, names);
    Json lists;
    // Each list is present even when empty. A dependent that the person may not know of is left
    // out without a hint.
    for (const auto& [kind, key] : kDependentLists) {
        auto& list = lists[key] = Json::array();
        for (const auto& dependent : dependents)
            if (dependent.kind == kind && known.contains(dependent)) list.push_back(dependent.name);
    }
    // `forget_connector` deletes the schedules and secrets, so they have to be listed before it
    // runs.
    lists["schedules_removed"] =
        db.texts("SELECT stream FROM _tavro_connector_schedule WHERE connector=? ORDER BY stream", connector);
    lists["secrets_removed_for_connections"] =
        db.texts("SELECT connection FROM _tavro_connector_secrets WHERE connector=? ORDER BY connection", connector);
    return lists;
}

void purge_table(db::Connection& db, const StreamSpec& stream, const std::string& backup) {
    // The columns are read before the drop, after which the table can no longer be asked. The
    // record keeps them together with the name of the backup.
    const auto columns = names_of(sql::table_columns(db, stream.target_table));
    db.run("INSERT OR REPLACE INTO _tavro_purged(table_name,connector,stream,columns,backup) VALUES(?,?,?,?,?)",
           stream.target_table, stream.connector, stream.name, text_list_json(columns), backup);
    drop_table(db, stream.target_table);
}

// Shared by keeping and dropping, so it leaves the definition and its connections in place: the
// connector can be attached again. Only a removal deletes those, in `drop_tables`.
void forget_connector(db::Connection& db, const std::string& connector) {
    // A run that goes on finds its record closed, and writes nothing into a table that is made anew.
    db.run(
        "UPDATE _tavro_connector_runs SET status='failed', error='the connector was detached' "
        "WHERE connector=? AND status='running'",
        connector);
    db.run("DELETE FROM _tavro_connector_schedule WHERE connector=?", connector);
    forget_connector_secrets(db, connector);
    db.run("DELETE FROM _tavro_mcp_oauth_states WHERE connector=?", connector);
}

// Whoever changes the connector meanwhile may have given it other tables, of which the answer and the copy have
// nothing.
void require_unchanged(db::Connection& db, const Connector& connector) {
    // If the survey read version 7 and somebody has stored 8 since, this throws before the
    // callback changes anything.
    if (load_connector(db, connector.name).version != connector.version)
        throw Error(fmt::format("'{}' was changed meanwhile, and nothing was detached: ask again", connector.name));
}

void keep_tables(Store& store, const Sight& sight, const Connector& connector) {
    with_writer(store, sight.person().email, [&](db::Connection& db) {
        // Stands in the same writer callback as the changes, so no new version can slip in between
        // the check and the archiving.
        require_unchanged(db, connector);
        for (const auto& table : own_tables(db, connector)) archive_stream_table(db, sight, table.stream);
        forget_connector(db, connector.name);
    });
}

// Gives the name of the backup.
std::string drop_tables(Store& store, const Sight& sight, const Connector& connector, bool removes_connector) {
    const auto& name = connector.name;
    // The order is close, copy, drop. The copy has to come before the drop, or it would hold
    // nothing of the tables.
    TableDrop tables(store, sight.person().email);
    tables.close([&](db::Connection& db) {
        require_unchanged(db, connector);
        Names names;
        for (const auto& table : own_tables(db, connector)) names.push_back(table.stream.target_table);
        return names;
    });
    auto backup = tables.copy("before-purge-" + name);
    tables.drop([&](db::Connection& db) {
        // The version is checked a second time because the copy takes long and the definition lock
        // is not held: a change made during the copy ends the purge here, with the tables still
        // there.
        require_unchanged(db, connector);
        for (const auto& table : own_tables(db, connector)) purge_table(db, table.stream, backup);
        forget_connector(db, name);
        // A plain purge ends here and keeps the definition, from which the tables can be made
        // anew.
        if (!removes_connector) return;
        for (const auto& connection : connection_codes(db, name)) delete_connection(db, name, connection);
        sync_writeback_bindings(db, name, {});
        // Goes through the streams of the specification and not through `own_tables`, since the
        // tables themselves were dropped above.
        for (const auto& stream : connector.spec.streams)
            cancel_entries_of_earlier_table(db, stream.target_table, "the removal of its connector");
        // Comes last, after the steps that look things up under the name of the connector.
        db.run("DELETE FROM _tavro_connectors WHERE name=?", name);
    });
    return backup;
}

// `would` answers a request without confirmation, `reattach` one that was carried out.
struct Way {
    std::string_view would, reattach;
};
constexpr std::string_view kReattach =
    "`connector_define` again with the same connector and stream: a kept archive becomes writable again, a purged "
    "table is recreated empty (run the stream, then `view_refresh` the masters)";
constexpr Way kKeep = {
    "keep: the tables become a read-only archive marked detached_at (rows and history stay, readable); schedules and "
    "secrets are removed; views, questions and checks keep working on the frozen data",
    kReattach};
constexpr Way kPurge = {
    "purge: a backup is taken, the tables are dropped (history stays); every dependent that needs them answers "
    "`source_missing` (with the columns it lost) until the tool is re-attached; a master declared with "
    "optional_sources shows NULL columns",
    kReattach};
constexpr Way kRemove = {
    "remove: a backup is taken, the tables are dropped (history stays), and the connector goes with its scripts and "
    "connections; others may take the names of its tables",
    "the connector is gone: `connector_define` makes it anew"};

// The view is computed with full sight, so its error may quote what is hidden from the person.
std::string refresh_master(const Caller& caller, const std::string& name) try {
    // A failure becomes the state of this one master. If it went further, the other masters would
    // stay as they are and the caller would get an error for a detach that has already happened.
    refresh_matview(caller.store, caller.person.email, name);
    return "recomputed with NULL columns for the purged optional source";
} catch (const Error& error) {
    return fmt::format("not recomputed: {}", caller.sees_everything() ? error.what() : "`view_refresh` tells why");
}

// All of them are computed again, also those that the person is not told of.
Json refresh_masters(const Caller& caller, const KnownDefinitions& known) {
    // Not limited to this connector: a master whose optional source was purged earlier with
    // another connector is computed again as well.
    const auto masters = store_reader(caller.store)
                             ->texts(
                                 "SELECT DISTINCT object FROM _tavro_deps WHERE optional=? AND kind='matview' "
                                 "AND depends_on IN (SELECT table_name FROM _tavro_purged)",
                                 kOptionalSource);
    Json refreshed = Json::array();
    for (const auto& name : masters) {
        const auto state = refresh_master(caller, name);
        if (known.contains({"matview", name})) refreshed.push_back({{"master", name}, {"state", state}});
    }
    return refreshed;
}

Json source_missing_list(Store& store, const KnownDefinitions& known) {
    // A set, so a definition that lacks two sources is named once. As in the refresh of masters,
    // sources that went missing earlier count too.
    std::set<std::string> names;
    for (const auto& [definition, text] : missing_sources(*store_reader(store)))
        if (known.contains(definition)) names.insert(definition.name);
    return names;
}

// Whether the mode is a purge.
bool check_mode(const Person& person, std::string_view mode) {
    // Any other text is refused, an empty one too, so the request has to arrive with its mode
    // filled in.
    if (mode == "keep") return false;
    if (mode != "purge") {
        throw Error(
            "mode: keep (default: a frozen read-only archive) | purge (backup, then drop the tables; history is kept)");
    }
    // Needed even without confirmation, so the preview of a purge is already closed to a person
    // without this right.
    require_right(person, "destructive");
    return true;
}

// The head of both answers: what there is before anything changes.
Json survey(Store& store, const KnownDefinitions& known, const Connector& connector, const DetachRequest& request) {
    // Read without the definition lock. A change of the definition is caught later by the version
    // check, but the row counts may be out of date by the time the tables are changed.
    Json answer = {{"connector", connector.name}, {"mode", request.mode}, {"confirmed", request.confirm}};
    if (!request.confirm) answer["nothing_changed"] = true;
    const auto tables = own_tables(*store_reader(store), connector);
    answer["tables"] = table_list(store, tables);
    answer["dependents"] = dependent_lists(*store_reader(store), known, connector.name, tables);
    return answer;
}

}  // namespace

Json connector_detach(LiveConnectors& live, const Caller& caller, const DetachRequest& request) {
    require_right(caller.person, "schema");
    const bool purge = check_mode(caller.person, request.mode);
    if (request.remove) require_right(caller.person, "destructive");
    const auto connector = load_connector(caller.store, request.connector);
    const auto sight = definition_sight(caller);
    require_connector_whole(sight, connector);
    const auto known = known_definitions(caller);
    auto answer = survey(caller.store, known, connector, request);
    // Applies to the preview as well. A removal in the mode `keep` passes only if no own table is
    // left, for example after an earlier purge.
    if (request.remove && !purge && !answer["tables"].empty())
        throw Error(
            fmt::format("'{}' still has tables, which nobody could attach again without it: mode='purge' "
                        "drops them too, after a backup",
                        connector.name));
    // A removal outranks the mode: with mode `purge` and `remove` set, the texts of `kRemove` are
    // used.
    const Way& way = request.remove ? kRemove : purge ? kPurge : kKeep;
    if (!request.confirm) {
        answer["would"] = way.would;
        // For a connector `shop` with mode `purge` and a removal this reads
        // `connector_detach(connector='shop', mode='purge', remove=true, confirm=true)`, so the
        // same request can be repeated as it stands.
        answer["next"] = fmt::format("`connector_detach(connector='{}', mode='{}', {}confirm=true)` to do it",
                                     connector.name, request.mode, request.remove ? "remove=true, " : "");
        return answer;
    }

    // A removal takes the dropping path even in the mode `keep`: there is then no table to drop,
    // but the backup is still taken and the connector deleted.
    const bool drops = purge || request.remove;
    std::optional<std::string> backup;
    if (drops) {
        // This takes long, so others define connectors meanwhile.
        backup = drop_tables(caller.store, sight, connector, request.remove);
    } else {
        // Archiving makes no copy, so here the lock can be held throughout.
        const auto lock = live.lock_definitions(caller.store.workspace());
        keep_tables(caller.store, sight, connector);
    }
    // The secrets are gone from the database by now; without this a token in the cache could
    // outlive them.
    live.tokens.forget_connector(caller.store.workspace(), connector.name);
    record_audit(caller.store, caller.person.email, "connector_detach", request.mode, connector.name);
    answer["backup"] = or_null(backup);
    answer["history_kept"] = true;
    // Asked after the drop, since only then are the sources missing. An archive stays readable, so
    // keeping gives two empty lists.
    answer["now_source_missing"] = drops ? source_missing_list(caller.store, known) : Json::array();
    answer["masters_refreshed"] = drops ? refresh_masters(caller, known) : Json::array();
    answer["reattach"] = way.reattach;
    return answer;
}

}  // namespace tavro
