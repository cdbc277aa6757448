#include "transfer/left_behind.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <set>

#include "base/error.h"
#include "base/json_view.h"
#include "base/text.h"
#include "policy/caller.h"
#include "policy/spec.h"
#include "transfer/copying.h"

namespace tavro {

namespace {

using Names = std::vector<std::string>;

// The columns that begin with "_" are the system's, and repeat what others hold.
bool is_shown_whole(const PolicySpec& spec, const std::string& table, const Names& columns) {
    if (!spec.shows_table(table)) return false;
    const auto* rule = spec.find(table);
    if (!rule) return true;
    return !rule->rows && !rule->scope && std::ranges::all_of(columns, [&](const std::string& column) {
        const auto own = rule->columns.find(column);
        const bool masked = own != rule->columns.end() && own->second.treatment == ColumnRule::Treatment::mask;
        return column.starts_with('_') || (spec.shows_column(table, column) && !masked);
    });
}

// The specifications in force that bind somebody. One that no longer reads grants nothing.
std::vector<PolicySpec> policies_in_force(db::Connection& db, const ScriptMasks& scripts) {
    std::vector<PolicySpec> policies;
    for (const auto* table : {"_tavro_policies", "_tavro_policy_versions", "_tavro_team_members"})
        if (!file_has_table(db, table)) return policies;
    for (auto& row : db.query("SELECT p.kind, v.spec FROM src._tavro_policies p LEFT JOIN src._tavro_policy_versions v"
                              " ON v.name=p.name AND v.version=p.active_version"
                              " WHERE p.retired=0 AND p.active_version IS NOT NULL AND (p.kind<>'team' OR EXISTS"
                              " (SELECT 1 FROM src._tavro_team_members m WHERE m.team=p.principal COLLATE NOCASE))")) {
        const auto kind = policy_kind(row.view(0)).value_or(PolicyKind::team);
        auto parsed = parse_policy_spec(kind, parse_json(row.view(1)).value_or(nullptr), scripts);
        if (!parsed.errors.empty()) parsed.spec = {.kind = kind, .unlisted_tables_hidden = true};
        policies.push_back(std::move(parsed.spec));
    }
    return policies;
}

// In lower case.
std::set<std::string> names_in_hidden_entries(db::Connection& db) {
    std::set<std::string> names;
    if (!file_has_table(db, "_tavro_people")) return names;
    for (auto& row : db.query("SELECT hidden FROM src._tavro_people"))
        for (const std::string_view entry : stored_text_list(row.view(0)))
            names.insert(ascii_lower(trim(entry.substr(0, entry.find('.')))));
    return names;
}

enum class Reads { nothing, in_part, whole };

Reads reads(const Sight& sight, const std::string& table) try {
    if (!sight.sees(table)) return Reads::nothing;
    return sight.sees_every_row(table) && sight.sees_every_column(table) ? Reads::whole : Reads::in_part;
} catch (const Unfinished&) {
    // A policy that is still being checked shows the table.
    return Reads::in_part;
}

}  // namespace

Names tables_kept_from_somebody(db::Connection& db, const ScriptMasks& scripts, const TransferContents& contents) {
    const auto policies = policies_in_force(db, scripts);
    const auto hidden = names_in_hidden_entries(db);
    Names kept;
    for (const auto& table : contents.tables) {
        const auto columns = db.texts("SELECT name FROM pragma_table_info(?,'src')", table);
        const auto keeps = [&](const PolicySpec& policy) { return !is_shown_whole(policy, table, columns); };
        if (hidden.contains(ascii_lower(table)) || std::ranges::any_of(policies, keeps)) kept.push_back(table);
    }
    for (const auto& view : contents.views)
        if (hidden.contains(ascii_lower(view))) kept.push_back(view);
    return kept;
}

Json readers_of_tables(Store& store, const Names& tables) try {
    struct Readers {
        Names whole, in_part;
        auto operator<=>(const Readers&) const = default;
    };
    std::map<std::string, Readers> readers;
    const auto people = list_people(store);
    for (const JsonView known : people.at("people")) {
        const Caller person(store, stored_person(store, known.text("email")));
        if (!person.person.may("read")) continue;
        for (const auto& table : tables) {
            const auto seen = reads(person.sight(), table);
            if (seen == Reads::whole) readers[table].whole.push_back(person.person.email);
            if (seen == Reads::in_part) readers[table].in_part.push_back(person.person.email);
        }
    }
    std::map<Readers, Names> groups;
    for (const auto& table : tables) groups[readers[table]].push_back(table);
    Json list = Json::array();
    for (const auto& [who, names] : groups)
        list.push_back({{"tables", names}, {"readers", who.whole}, {"in_part", who.in_part}});
    return list;
} catch (const Error& error) {
    throw Error(fmt::format("everything was imported, but it is not known who can read it now: {}", error.what()));
}

}  // namespace tavro
