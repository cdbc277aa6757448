#include "defs/checks.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <algorithm>
#include <array>

#include "catalog/visible.h"
#include "db/sql.h"
#include "defs/select.h"
#include "defs/visible_definitions.h"
#include "guard/read.h"
#include "policy/effective.h"
#include "store/dependencies.h"

namespace tavro {

namespace {

constexpr std::array<std::string_view, 3> kSeverities = {"error", "warning", "info"};

std::int64_t count_violations(const Caller& caller, const std::string& select) {
    const Json count = first_cell(sql_guard_read(caller, select_from("count(*)", select), Json::array(), 1));
    return count.is_number_integer() ? count.get<std::int64_t>() : 0;
}

// The first rows in violation. Null when their query fails, so that the count is still shown.
Json sample_of(const Caller& caller, const std::string& select) {
    constexpr int kSample = 5;
    try {
        return sql_guard_read(caller, fmt::format("{} LIMIT {}", select_from("*", select), kSample), Json::array(),
                              kSample);
    } catch (const Error&) {
        return nullptr;
    }
}

struct Check {
    std::string name, select, severity;
};

std::vector<Check> visible_checks(const Caller& caller, std::span<const std::string> names) {
    std::vector<Check> checks;
    VisibleDefinitions visible(caller);
    auto db = store_reader(caller.store);
    for (auto& row : db->query("SELECT name, sql, severity FROM _tavro_checks "
                               "WHERE sql IS NOT NULL AND severity IS NOT NULL ORDER BY name")) {
        const bool named = names.empty() || std::ranges::find(names, row.view(0)) != names.end();
        if (named && visible.contains(row.view(1))) checks.push_back({row.text(0), row.text(1), row.text(2)});
    }
    return checks;
}

// One check's entry of the answer.
Json run_check(const Caller& caller, const Check& check) {
    Json entry = {{"check", check.name}, {"severity", check.severity}};
    try {
        const auto violations = count_violations(caller, check.select);
        entry["ok"] = violations == 0;
        entry["violations"] = violations;
        entry["sample"] = violations == 0 ? Json() : sample_of(caller, check.select);
    } catch (const Error& error) {
        // One check that fails must not hide what the others find.
        entry["ok"] = false;
        entry["error"] = error.what();
    }
    return entry;
}

std::int64_t schema_version(db::Connection& db) { return db.count("PRAGMA schema_version"); }

// Each result is stored with the columns that it came from, which decide who may hear of it: a view beneath the check
// can be redefined before the run and again after it. For the same reason a run during which the schema changed is not
// stored.
void store_results(const Caller& caller, const std::vector<Check>& checks, const Json& entries,
                   std::int64_t schema_before) try {
    if (checks.empty()) return;
    with_writer(caller.store, caller.person.email, [&](db::Connection& db) {
        if (schema_version(db) != schema_before) throw Error("the schema changed while the checks ran");
        for (std::size_t i = 0; i < checks.size(); ++i) {
            const Json& entry = entries[i];
            if (entry.contains("error")) continue;
            db.run("INSERT INTO _tavro_check_results(check_name,ok,violations,sample,columns_read) VALUES(?,?,?,?,?)",
                   entry.at("check"), entry.at("ok"), entry.at("violations"), entry.at("sample"),
                   Json(columns_read(db, checks[i].select)));
        }
    });
} catch (const Error& error) {
    // What the checks found is true without the record.
    spdlog::warn("the results of checks in '{}' are not recorded: {}", caller.store.workspace(), error.what());
}

}  // namespace

Json check_define(const Caller& caller, const CheckRequest& check) {
    require_right(caller.person, "schema");
    sql::check_object_name(check.name, "check");
    const auto select = single_select(check.sql, "a check");
    if (std::ranges::find(kSeverities, check.severity) == kSeverities.end())
        throw Error("severity: error | warning | info");
    if (const auto replaced =
            store_reader(caller.store)->find<std::string>("SELECT sql FROM _tavro_checks WHERE name=?", check.name);
        replaced && VisibleDefinitions(caller).hides(*replaced))
        refuse_taken_name(check.name);
    refusing_as("check not saved", [&] { count_violations(caller, select); });
    with_writer(caller.store, caller.person.email, [&](db::Connection& db) {
        // What the earlier SQL found says nothing of the new one.
        if (db.find<std::string>("SELECT sql FROM _tavro_checks WHERE name=?", check.name) != select)
            db.run("UPDATE _tavro_check_results SET outdated=1 WHERE check_name=? AND NOT outdated", check.name);
        db.run(
            "INSERT OR REPLACE INTO _tavro_checks(name,table_name,sql,severity,description,updated_at) "
            "VALUES(?,?,?,?,?,datetime('now'))",
            check.name, check.table, select, check.severity, check.description);
        record_dependencies(db, {"check", check.name}, select);
    });
    return {{"check", check.name},
            {"severity", check.severity},
            {"note", "the SQL returns the rows IN VIOLATION; no rows = compliant"}};
}

Json check_run(const Caller& caller, std::span<const std::string> names) {
    require_right(caller.person, "read");
    Json entries = Json::array();
    int failing_errors = 0;
    const auto schema_before = schema_version(*store_reader(caller.store));
    const auto checks = visible_checks(caller, names);
    for (const auto& check : checks) {
        entries.push_back(run_check(caller, check));
        const bool violated = entries.back().value("violations", std::int64_t{0}) > 0;
        if (violated && check.severity == "error") ++failing_errors;
    }
    // Only a run over all the data is stored: "no violations" in a part of it says nothing about the rest.
    if (caller.sees_everything()) store_results(caller, checks, entries, schema_before);
    return {{"checks", std::move(entries)}, {"failing_errors", failing_errors}};
}

bool may_know_result(const Sight& sight, std::string_view columns_read) {
    if (sight.bound_by_policy()) return false;
    return std::ranges::all_of(parse_json(columns_read).value_or(Json::array()), [&](const Json& pair) {
        const auto table = pair.at(0).get<std::string>(), column = pair.at(1).get<std::string>();
        return sight.sees(table, column) && !repeats_a_hidden_value(sight.person(), table, column);
    });
}

}  // namespace tavro
