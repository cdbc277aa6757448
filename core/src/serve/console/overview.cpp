#include "console/overview.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <algorithm>

#include "base/json_view.h"
#include "catalog/tables.h"
#include "connections/connections.h"
#include "connections/schedules.h"
#include "connections/secrets.h"
#include "connectors/connection_status.h"
#include "definitions/placeholder_stream.h"
#include "definitions/whole_sight.h"
#include "govern/policy_pages.h"
#include "guard/row_count.h"
#include "health/report.h"
#include "policy/review_tasks.h"
#include "remote_mcp/server_connector.h"
#include "transforms/transforms.h"
#include "writeback/outbox_tools.h"
#include "writeback/status.h"

namespace tavro {

namespace {

constexpr int kShownFeedback = 20;
constexpr std::int64_t kMostCounted = 100'000;

Json schedules_for(const Caller& caller) { return connector_schedule_status(caller, std::nullopt)["schedules"]; }

Json uncounted() { return {{"rows", nullptr}, {"rows_capped", false}}; }

// {rows, rows_capped}. A table that cannot be read has no count, and spoils no page.
Json console_row_count(const Caller& caller, std::string_view table,
                       std::chrono::milliseconds time = kCountingTime) try {
    const auto count = count_rows(caller, table, {.time = time, .most = kMostCounted});
    return {{"rows", count.rows ? Json(*count.rows) : Json()}, {"rows_capped", count.has_more}};
} catch (const Error& error) {
    spdlog::debug("the rows of '{}' are not counted: {}", table, error.what());
    return uncounted();
}

Json counted_tables(const Caller& caller) {
    Json tables = Json::array();
    auto db = store_reader(caller.store);
    const auto placeholders = placeholder_tables(*db);
    ListCountingTime time;
    for (auto& row : db->query("SELECT name, kind FROM _tavro_tables ORDER BY kind, name LIMIT 100")) {
        if (placeholders.contains(row.view(0))) continue;
        tables.push_back({{"name", row.text(0)}, {"kind", row.text(1)}});
        const bool is_table = row.view(1) == "table";
        tables.back().update(is_table ? console_row_count(caller, row.text(0), time.of_next()) : uncounted());
    }
    return tables;
}

Json question_count(Store& store) try {
    return store_reader(store)->count("SELECT count(*) FROM _tavro_questions");
} catch (const db::Error& error) {
    spdlog::warn("the questions of '{}' are not counted: {}", store.workspace(), error.what());
    return nullptr;
}

Json connector_versions(Store& store) {
    Json connectors = Json::array();
    auto db = store_reader(store);
    for (auto& row : db->query("SELECT name, version FROM _tavro_connectors ORDER BY name"))
        connectors.push_back({{"name", row.text(0)}, {"version", row.integer(1)}});
    return connectors;
}

Json connector_entry(db::Connection& db, const Sight& sight, const Connector& connector) {
    const auto& spec = connector.spec;
    Json connections = Json::array(), streams = Json::array();
    ConnectorSecrets stored_secrets;
    for (const auto& code : connection_codes(db, connector.name)) {
        connections.push_back({{"name", code}});
        stored_secrets.merge(connection_secrets(db, connector.name, code));
    }
    for (const auto& stream : spec.streams) {
        if (is_placeholder(stream) || !sight.sees(stream.target_table)) continue;
        streams.push_back({{"name", stream.name},
                           {"table", stream.target_table},
                           {"every_minutes", or_null(stream.schedule.every_minutes)}});
    }
    return {{"connections", std::move(connections)}, {"name", connector.name},
            {"version", connector.version},          {"host", or_null(spec.base_url)},
            {"auth", or_null(spec.auth.kind)},       {"secrets", declared_secrets(spec, stored_secrets)},
            {"streams", std::move(streams)}};
}

Json tables_with_column_counts(Json tables) {
    for (auto& table : tables) {
        Json counted = Json::object();
        for (auto& [key, value] : table.items()) {
            if (key == "columns") {
                counted["column_count"] = value.size();
            } else {
                counted[key] = std::move(value);
            }
        }
        table = std::move(counted);
    }
    return tables;
}

Json columns_by_name(Json tables) {
    Json columns = Json::object();
    for (auto& table : tables) columns[JsonView(table).text("name")] = std::move(table["columns"]);
    return columns;
}

Json rows_part(const Caller& caller, const std::optional<std::string>& table) {
    if (!table) throw Error("`table` is required");
    const bool is_table = catalogued_table(*store_reader(caller.store), *table);
    Json answer = {{"table", *table}};
    answer.update(is_table ? console_row_count(caller, *table) : uncounted());
    return answer;
}

}  // namespace

Json newest_feedback(const Caller& caller, int count) {
    Json entries = Json::array();
    auto db = store_reader(caller.store);
    for (auto& row : db->query("SELECT at, person, kind, message FROM _tavro_feedback WHERE ?1 IS NULL OR person=?1 "
                               "ORDER BY id DESC LIMIT ?2",
                               caller.only_author(), count)) {
        if (row.is_null(0) || row.is_null(1) || row.is_null(3)) continue;
        entries.push_back(
            {{"at", row.text(0)}, {"person", row.text(1)}, {"kind", row.json(2)}, {"message", row.text(3)}});
    }
    return entries;
}

Json console_people(const Caller& caller) {
    const Sight& sight = caller.sight();
    auto answer = list_people(caller.store);
    for (auto& person : answer["people"]) {
        auto& hidden = person["hidden"].elements();
        const auto unseen = std::ranges::remove_if(hidden, [&](const Json& entry) {
            const auto name = entry.text();
            const auto dot = name.find('.');
            return dot == name.npos ? !sight.sees(name) : !sight.sees(name.substr(0, dot), name.substr(dot + 1));
        });
        hidden.erase(unseen.begin(), unseen.end());
    }
    return answer;
}

Json console_overview(const Caller& caller, const DailyBackups& backups) {
    Json overview = {{"space", caller.store.workspace()}};
    overview["tables"] = counted_tables(caller);
    overview["questions"] = question_count(caller.store);
    overview["connectors"] = connector_versions(caller.store);
    overview["health"] = health_to_draw(caller, backups);
    overview["schedules"] = schedules_for(caller);
    overview["inventory"] = console_inventory(caller);
    return overview;
}

Json console_admin_overview(const Caller& caller, const DailyBackups& backups) {
    const auto sight = definition_sight(caller);
    auto db = store_reader(caller.store);
    Json connectors = Json::array();
    for (const auto& connector : all_connectors(*db)) connectors.push_back(connector_entry(*db, sight, connector));

    Json overview = {{"space", caller.store.workspace()}};
    overview["people"] = console_people(caller);
    overview["connectors"] = std::move(connectors);
    overview["schedules"] = schedules_for(caller);
    overview["health"] = health_to_draw(caller, backups);
    overview["feedback"] = newest_feedback(caller, kShownFeedback);
    overview["audit"] = activity(caller, {})["audit"];
    return overview;
}

Json waiting_for_person(const Caller& caller) {
    Json waiting = Json::array();
    const auto policies = policy_overview(caller);
    for (const auto& request : policies.at("pending"))
        waiting.push_back({{"kind", "policy"},
                           {"name", request.at("policy")},
                           {"version", request.at("version")},
                           {"action", request.at("action")},
                           {"since", request.at("requested_at")}});
    for (const auto& [name, policy] : broken_policies(*store_reader(caller.store)))
        waiting.push_back({{"kind", "policy"}, {"name", name}, {"version", policy.version}, {"action", "mend"}});
    const auto transforms = transforms_console_list(caller);
    for (const auto& transform : transforms.at("transforms"))
        if (transform.at("state") == "requested")
            waiting.push_back(
                {{"kind", "transform"}, {"name", transform.at("name")}, {"since", transform.at("requested_at")}});
    for (const auto& schedule : requested_schedules(*store_reader(caller.store), {caller}))
        waiting.push_back({{"kind", "schedule"},
                           {"connector", schedule.connector},
                           {"stream", schedule.stream},
                           {"since", schedule.since}});
    const auto writeback = connector_write_status(caller, std::nullopt);
    for (const auto& stream : writeback.at("streams"))
        if (stream.at("write_back") == "requested" && stream.at("dry_run_of_current_version") == true)
            waiting.push_back({{"kind", "write_back"},
                               {"connector", stream.at("connector")},
                               {"stream", stream.at("stream")},
                               {"since", stream.at("requested_at")}});
    const Json changes = outbox_list(caller, {.table = {}, .status = {}, .limit = 1}), held = held_connections(caller);
    // Those that are held wait for the decision on all of their connection.
    auto failed = static_cast<std::int64_t>(JsonView(changes)["counts"].count("failed"));
    for (const auto& connection : held) {
        failed -= connection.at("failed").get<std::int64_t>();
        waiting.push_back({{"kind", "held_changes"}, {"connector", connection.at("connector")}});
    }
    if (failed > 0) waiting.push_back({{"kind", "changes"}, {"count", failed}});
    const auto questions = mcp_questions_for(caller);
    const auto is_open = [](const Json& question) { return question.at("reads").is_null(); };
    if (const auto open = std::ranges::count_if(questions, is_open); open > 0)
        waiting.push_back({{"kind", "tools"}, {"count", open}});
    return waiting;
}

Json console_summary(const Caller& caller, const DailyBackups& backups) {
    auto health = health_to_draw(caller, backups);
    return {{"space", caller.store.workspace()}, {"health", std::move(health)}, {"summary", true}};
}

Json console_data(const Caller& caller, const DailyBackups& backups, std::string_view part,
                  const std::optional<std::string>& table) {
    if (part == "rows") return rows_part(caller, table);
    Json answer = Json::object();
    if (part == "status") {
        answer["health"] = health_to_draw(caller, backups);
        answer["schedules"] = schedules_for(caller);
        return answer;
    }
    auto inventory = console_inventory(caller);
    if (part == "connectors") {
        answer["connectors"] = std::move(inventory["connectors"]);
    } else if (part == "tables") {
        answer["tables"] = tables_with_column_counts(std::move(inventory["tables"]));
    } else if (part == "columns") {
        answer["columns"] = columns_by_name(std::move(inventory["tables"]));
    } else if (part == "extras") {
        for (const auto* list : {"questions", "checks"}) answer[list] = std::move(inventory[list]);
    } else {
        throw Error(fmt::format("unknown part '{}' (connectors, tables, columns, extras, status, rows)", part));
    }
    if (inventory.contains("unlisted")) answer["unlisted"] = std::move(inventory["unlisted"]);
    return answer;
}

}  // namespace tavro
