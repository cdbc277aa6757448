/*
 * Gathers connectors, tables, views, questions and checks into one answer, cut down to what the
 * caller may know and linked by what is built from what. The connectors are read first, because
 * walking their streams also fills the map from each table to the stream behind it. The lineage
 * needs that map, and the other lists need the lineage, so the connectors get their own `down`
 * only afterwards. One Room counts places for all the lists, and one Known serves the lineage and
 * the lists after it.
 */
#include "console/overview.h"

#include <map>
#include <set>

#include "base/json_view.h"
#include "base/text.h"
#include "connections/last_runs.h"
#include "connections/schedules.h"
#include "connectors/owned_tables.h"
#include "definitions/placeholder_stream.h"
#include "definitions/visible_streams.h"
#include "definitions/whole_sight.h"
#include "defs/checks.h"
#include "defs/visible_definitions.h"
#include "store/dependencies.h"

namespace tavro {

namespace {

using Lists = std::map<std::string, Json, std::less<>>;

// A name without links gives an empty array, not null, so `up` and `down` are arrays in every
// entry.
Json list_of(const Lists& lists, std::string_view name) {
    const auto found = lists.find(name);
    return found == lists.end() ? Json::array() : found->second;
}

Json node(std::string_view kind, std::string_view name) { return {{"kind", kind}, {"name", name}}; }

// The tables, views, questions and checks of which the caller may know.
class Known {
  public:
    explicit Known(const Caller& caller)
        : caller_(caller), definitions_(caller), placeholders_(placeholder_tables(*store_reader(caller.store))) {}

    VisibleDefinitions& definitions() { return definitions_; }
    // Placeholder tables are hidden from everyone, even from a caller who sees everything, so that
    // test must stay first. A table is then judged by the caller's sight alone, while views,
    // questions and checks go through the visible definitions.
    bool contains(std::string_view kind, const std::string& name) {
        if ((kind == "table" || kind == "view") && placeholders_.contains(name)) return false;
        if (caller_.sees_everything()) return true;
        if (kind == "table") return caller_.sight().sees(name);
        // Only a pair that was not there yet is judged, and its verdict replaces the `false` put
        // in here. The lineage asks about the same names many times, so the verdicts are kept for
        // the whole inventory.
        const auto [found, is_new] = judged_.emplace(std::pair(kind, name), false);
        if (is_new) found->second = definitions_.contains_definition({std::string(kind), name});
        return found->second;
    }

  private:
    const Caller& caller_;
    VisibleDefinitions definitions_;
    const std::set<std::string, std::less<>> placeholders_;
    std::map<std::pair<std::string, std::string>, bool> judged_;
};

// The room that the lists have for each kind of object.
class Room {
  public:
    // Whether the next object of that kind is listed. Otherwise it is only counted.
    bool has_place(const std::string& kind) {
        // Each kind has room of its own, so many tables take no place from the views. Of 205
        // tables the first 200 are listed, and the count under "table" ends at 5.
        const int most = kind == "table" || kind == "view" ? 200 : 100;
        const int count = ++found_[kind];
        if (count > most) unlisted_[kind] = count - most;
        return count <= most;
    }
    // How many objects the lists lack, by kind; null when they are whole.
    const Json& unlisted() const { return unlisted_; }

  private:
    std::map<std::string, int> found_;
    Json unlisted_;
};

// The stream that fills each table, as {connector, stream}. Of two streams with one table the later counts.
using StreamTargets = std::map<std::string, Json, std::less<>>;

// What is built from what. A view, a check and a question may share a name, so each kind has lists of its own.
class Lineage {
  public:
    Lineage(db::Connection& db, Known& known, const StreamTargets& targets) {
        // The names of the views must be complete before the links are read, since both
        // table_or_view and dep_node_kind look them up.
        for (auto& row : db.query("SELECT name, kind FROM _tavro_tables"))
            if (row.view(1) == "view") views_.insert(row.text(0));
        for (auto& row : db.query("SELECT object, kind, depends_on FROM _tavro_deps")) {
            const auto object = row.text(0), source = row.text(2);
            const auto kind = dep_node_kind(row.view(1), object);
            // Both ends must be known to the caller. With only one of them checked, a link would
            // give away the name of the other.
            if (!known.contains(kind, object) || !known.contains(table_or_view(source), source)) continue;
            // The way up is kept by the kind of the object, because names may repeat between
            // kinds. The way down starts from a table or view in each case, so one list is enough
            // for it.
            auto& up = kind == "check" ? check_up : kind == "question" ? question_up : table_up;
            up[object].push_back(node(table_or_view(source), source));
            table_down[source].push_back(node(kind, object));
        }
        // These links are not checked against `known`: connector_entries puts a table into
        // `targets` only after its own sight check. A connector for which there was no room leaves
        // no link here either.
        for (const auto& [table, stream] : targets) {
            const auto connector = JsonView(stream).text("connector");
            table_up[table].push_back(node("connector", connector));
            connector_down[connector].push_back(node(table_or_view(table), table));
        }
    }

    // The two lists for tables hold the links of views too.
    Lists table_up, table_down, question_up, check_up, connector_down;

  private:
    std::string_view table_or_view(const std::string& name) const { return views_.contains(name) ? "view" : "table"; }

    // Folds the stored kinds into the four that the inventory uses: "matview" becomes a view and
    // "metric" a question. For any other stored kind the catalogue decides between view and table.
    std::string_view dep_node_kind(std::string_view stored, const std::string& object) const {
        if (stored == "view" || stored == "matview") return "view";
        if (stored == "check") return "check";
        if (stored == "question" || stored == "metric") return "question";
        return table_or_view(object);
    }

    std::set<std::string> views_;
};

Json stream_schedule(db::Connection& db, const VisibleStreams& visible, const std::string& connector,
                     const std::string& stream) {
    // These values stay for a stream that has neither a schedule nor a run.
    Json schedule = {{"scheduled", false}, {"every_minutes", nullptr}, {"last_run", nullptr}, {"last_status", nullptr}};
    for (auto& row : db.query("SELECT enabled, every_minutes, last_run, last_status FROM _tavro_connector_schedule "
                              "WHERE connector=? AND stream=?",
                              connector, stream)) {
        schedule["scheduled"] = row.integer(0) == 1;
        schedule["every_minutes"] = row.json(1);
        // A schedule may be refused before any run has begun, and then the log has none.
        schedule["last_run"] = row.json(2);
        // The time of the last run is given in any case, its outcome only where the caller may see
        // this stream.
        if (visible.shows(connector, stream)) schedule["last_status"] = row.json(3);
    }
    // A run found here overrides both values from the schedule's row, so time and status then
    // belong to the same run.
    if (const auto last = judged_run(db, visible, connector, stream, Unended::is_left_out)) {
        schedule["last_run"] = last->started;
        schedule["last_status"] = or_null(last->status);
    }
    return schedule;
}

Json stream_entry(db::Connection& db, const VisibleStreams& visible, const ConnectorSpec& spec,
                  const StreamSpec& stream) {
    const auto& [connector, name] = std::tie(stream.connector, stream.name);
    // An MCP connector, or one without a sign-in, has no accounts to choose from. It gets an empty
    // list that is not marked as restricted.
    const bool has_accounts = !is_mcp_connector(spec) && sign_in_kind(spec) != SignInKind::none;
    const auto options = has_accounts ? schedule_connection_options(db, connector, name)
                                      : ScheduleConnectionOptions{Json::array(), false};
    Json entry = {{"name", name},
                  {"table", stream.target_table},
                  {"connections", options.connections},
                  {"connections_restricted", options.named},
                  {"connection_in_key", stream.connection_in_key}};
    // Puts the four schedule fields beside the others, not in an object of their own.
    entry.update(stream_schedule(db, visible, connector, name));
    return entry;
}

Json webhook_names(const ConnectorSpec& spec) {
    Json names = Json::array();
    for (const auto& webhook : spec.webhooks)
        if (webhook.name) names.push_back(*webhook.name);
    return names;
}

// The entries still lack their `down`.
Json connector_entries(db::Connection& db, const Caller& caller, Room& room, StreamTargets& targets) {
    const auto sight = definition_sight(caller);
    const VisibleStreams visible(caller);
    Json connectors = Json::array();
    for (auto& row : db.query("SELECT name, version, spec FROM _tavro_connectors ORDER BY name")) {
        // A connector without a version is passed over before the room is asked, so it takes no
        // place and is not counted as unlisted.
        if (row.is_null(1) || !room.has_place("connector")) continue;
        const auto name = row.text(0);
        const ConnectorSpec spec(name, parse_json(row.view(2)).value_or(nullptr));
        Json streams = Json::array();
        for (const auto& stream : spec.streams) {
            const auto& table = stream.target_table;
            // A stream whose table the caller may not see is left out, but its connector stays in
            // the list, if need be with no streams.
            if (is_placeholder(stream) || !sight.sees(table)) continue;
            // Streams come in order of connector name, so a later one overwrites an earlier one
            // with the same table.
            if (!table.empty()) targets[table] = {{"connector", name}, {"stream", stream.name}};
            streams.push_back(stream_entry(db, visible, spec, stream));
        }
        connectors.push_back({{"name", name},
                              {"version", row.integer(1)},
                              {"host", or_null(spec.base_url ? spec.base_url : spec.mcp_url)},
                              {"auth", or_null(spec.auth.kind)},
                              {"streams", std::move(streams)},
                              {"webhooks", webhook_names(spec)}});
        // The field is there only when it is true.
        if (is_detached(db, spec)) connectors.back()["detached"] = true;
    }
    return connectors;
}

// Under an access policy, a view that takes every column of a table has fewer of them than the catalogue says.
Json column_entries(db::Connection& db, const Sight& sight, Known& known, const std::string& table) {
    // Where the sight shows the table itself, it also decides on each column. Otherwise the
    // columns worked out for the view decide, if there are any; without them the sight is asked
    // after all.
    const auto of_view = sight.sees(table) ? std::nullopt : known.definitions().columns_of_view(table);
    Json columns = Json::array();
    for (auto& row :
         db.query("SELECT name, type, description FROM _tavro_columns WHERE table_name=? ORDER BY rowid", table))
        if (of_view ? contains(*of_view, row.view(0)) : sight.sees(table, row.view(0)))
            columns.push_back({{"name", row.text(0)}, {"type", row.json(1)}, {"description", row.json(2)}});
    return columns;
}

Json table_entries(db::Connection& db, const Sight& sight, Known& known, Room& room, const StreamTargets& targets,
                   const Lineage& lineage) {
    Json tables = Json::array();
    for (auto& row : db.query("SELECT name, kind, description FROM _tavro_tables ORDER BY kind, name")) {
        const auto name = row.text(0);
        // Visibility is tested before the room, so the count of unlisted objects does not reveal
        // that hidden ones exist. The order by kind and name settles which objects are cut when
        // there are too many.
        if (!known.contains(row.view(1), name) || !room.has_place(row.text(1))) continue;
        const auto source = targets.find(name);
        tables.push_back({{"name", name},
                          {"kind", row.text(1)},
                          {"description", row.json(2)},
                          {"columns", column_entries(db, sight, known, name)},
                          {"source", source == targets.end() ? Json() : source->second},
                          {"up", list_of(lineage.table_up, name)},
                          {"down", list_of(lineage.table_down, name)}});
    }
    return tables;
}

// Gives the keys of the stored object and leaves out the expressions behind them. Anything that is
// not a JSON object gives an empty list.
Json measure_names(std::string_view stored) {
    Json names = Json::array();
    const auto measures = parse_json(stored).value_or(nullptr);
    if (!measures.is_object()) return names;
    for (const auto& [name, expression] : measures.items()) names.push_back(name);
    return names;
}

Json question_entries(db::Connection& db, Known& known, Room& room, const Lineage& lineage) {
    Json questions = Json::array();
    for (auto& row :
         db.query("SELECT name, description, unit, measures, dimensions FROM _tavro_questions ORDER BY name")) {
        // Known first, then room, as for the tables: a hidden question must not be counted.
        if (!known.contains("question", row.text(0)) || !room.has_place("question")) continue;
        questions.push_back({{"name", row.text(0)},
                             {"description", row.json(1)},
                             {"unit", row.json(2)},
                             {"measures", measure_names(row.view(3))},
                             {"dimensions", stored_text_list(row.view(4))},
                             {"up", list_of(lineage.question_up, row.view(0))},
                             // No SQL can read a question.
                             {"down", Json::array()}});
    }
    return questions;
}

Json check_entries(db::Connection& db, const Sight& sight, Known& known, Room& room, const Lineage& lineage) {
    Json checks = Json::array();
    // The sight and the visible definitions go into check_states, so `known` is not asked about
    // each name here as in the other lists.
    for (const auto& check : check_states(db, sight, known.definitions())) {
        if (!room.has_place("check")) continue;
        const auto& result = check.result;
        // A check without a result has null for `ok`, `violations` and `at`, which keeps it apart
        // from a failed one, whose `ok` is false.
        checks.push_back({{"name", check.name},
                          {"table", check.table},
                          {"severity", check.severity},
                          {"description", check.description},
                          {"ok", result ? Json(result->ok) : Json()},
                          {"violations", result ? result->violations : Json()},
                          {"at", result ? result->at : Json()},
                          {"up", list_of(lineage.check_up, check.name)}});
    }
    return checks;
}

}  // namespace

Json console_inventory(const Caller& caller) {
    const Sight& sight = caller.sight();
    Known known(caller);
    auto db = store_reader(caller.store);
    Room room;
    StreamTargets targets;
    Json connectors = connector_entries(*db, caller, room, targets);
    // Must come after the connectors, which fill `targets`, and before the lists below, which read
    // their links from it.
    const Lineage lineage(*db, known, targets);
    for (auto& connector : connectors) {
        auto down = list_of(lineage.connector_down, JsonView(connector).text("name"));
        connector["down"] = std::move(down);
    }
    Json inventory = {{"connectors", std::move(connectors)}};
    inventory["tables"] = table_entries(*db, sight, known, room, targets, lineage);
    inventory["questions"] = question_entries(*db, known, room, lineage);
    inventory["checks"] = check_entries(*db, sight, known, room, lineage);
    // Asked last, when every list has taken its places. The field is missing when nothing was cut.
    if (!room.unlisted().is_null()) inventory["unlisted"] = room.unlisted();
    return inventory;
}

}  // namespace tavro
