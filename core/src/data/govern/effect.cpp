/*
 * Describes in JSON what a policy version does to the present tables, and compares two such
 * descriptions. policy_effect sorts the tables into hidden ones, ones with a rule and ones kept as
 * they are, and table_effect does the like for the columns of a table with a rule. effect_changes
 * has in_words flatten both descriptions into maps from name to wording and lists the names whose
 * wording differs. The keys written by the first half are read by name in the second, so they have
 * to change together.
 */
#include "govern/effect.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <set>

#include "base/text.h"
#include "policy/effective.h"
#include "policy/masks.h"

namespace tavro {

namespace {

// Null means that the policy is for a client and has no list of people; an empty array is a team
// without members. bound_alone passes the null on.
Json bound_people(db::Connection& db, const Principal& principal) {
    if (principal.kind == PolicyKind::client) return nullptr;
    return db.texts("SELECT email FROM _tavro_team_members WHERE team=? COLLATE NOCASE ORDER BY email", principal.name);
}

// Those of the policy's people whom no other one binds.
Json bound_alone(db::Connection& db, const std::string& policy, const Json& people) {
    if (people.is_null()) return nullptr;
    Json alone = Json::array();
    for (const auto& email : people) {
        const auto binds_too = [&](const BindingPolicy& other) { return other.name != policy; };
        // The policy itself is left out by name. Somebody for whom no binding policy is found
        // counts as alone too, as when this one is not in force yet.
        if (std::ranges::none_of(binding_policies(db, {.email = email.get<std::string>()}), binds_too))
            alone.push_back(email);
    }
    return alone;
}

// A scope on the column region together with the rows `status = 'open'` gives "region is one of:
// …, and status = 'open'". With neither the result is null, which in_words reads as all rows.
Json row_condition(const PolicySpec& spec, const TableRule& rule) {
    std::vector<std::string> parts;
    if (rule.scope && rule.binding)
        parts.push_back(fmt::format("{} is one of: {}", rule.binding->column, spec.scopes.at(*rule.scope)));
    if (rule.rows) parts.push_back(*rule.rows);
    return parts.empty() ? Json() : Json(join(parts, ", and "));
}

// A value from which the mask leaves something. A bucket wider than its example would make a nought of that.
std::string example_for(const Mask& mask, const BuiltinMask& builtin) {
    std::string example(builtin.example);
    // The example gets at least one digit more than the width has. For a width of 6 digits, "4217"
    // would be filled up to "4217000"; the maximum keeps a longer example from being cut.
    if (mask.name == "bucket")
        example.resize(std::max(example.size(), std::to_string(mask.arguments.at(0)).size() + 1), '0');
    return example;
}

Json masked_column(const std::string& column, const Mask& mask) {
    Json entry = {{"column", column}, {"mask", mask.name}, {"example", nullptr}, {"shown", nullptr}};
    // For a mask that is not built in, both fields stay null and in_words names the mask instead.
    // A built-in mask that leaves no text shows "", which must stay distinct from that null.
    if (const auto* builtin = find_builtin_mask(mask.name)) {
        const auto example = example_for(mask, *builtin);
        entry["example"] = example;
        entry["shown"] = db::text_of(builtin_mask_apply(mask, example)).value_or("");
    }
    return entry;
}

Json table_effect(const PolicySpec& spec, const std::string& table, const std::vector<std::string>& columns) {
    // Needs a table that has a rule, since the result of find is dereferenced unchecked;
    // policy_effect makes sure of it before the call.
    const auto& rule = *spec.find(table);
    Json open = Json::array(), masked = Json::array(), hidden = Json::array();
    for (const auto& column : columns) {
        const auto own = rule.columns.find(column);
        // Visibility is asked first, so a column that is not shown is listed as hidden even if it
        // has a mask. One that is shown without a mask of its own is open.
        if (!spec.shows_column(table, column)) {
            hidden.push_back(column);
        } else if (own != rule.columns.end() && own->second.treatment == ColumnRule::Treatment::mask) {
            masked.push_back(masked_column(column, own->second.mask));
        } else {
            open.push_back(column);
        }
    }
    return {{"table", table},
            {"rows", row_condition(spec, rule)},
            {"open", std::move(open)},
            {"masked", std::move(masked)},
            {"hidden", std::move(hidden)}};
}

// What becomes of each table, column and choice of rows, by its name.
std::map<std::string, std::string> in_words(const Json& effect) {
    // A table is keyed by its name and a column by table and name, as in "orders.email". Hidden
    // and kept tables get a single entry, without their columns.
    std::map<std::string, std::string> words;
    for (const auto& table : effect.at("hidden_tables")) words[table.get<std::string>()] = "hidden";
    for (const auto& table : effect.at("kept_tables")) words[table.get<std::string>()] = "as it is";
    for (const auto& entry : effect.at("tables")) {
        const auto table = entry.at("table").get<std::string>();
        const auto& rows = entry.at("rows");
        words[table] = rows.is_null() ? "all rows" : "rows where " + rows.get<std::string>();
        for (const auto& [list, word] : {std::pair{"open", "open"}, std::pair{"hidden", "hidden"}})
            for (const auto& column : entry.at(list)) words[table + "." + column.get<std::string>()] = word;
        for (const auto& masked : entry.at("masked"))
            words[table + "." + masked.at("column").get<std::string>()] =
                masked.at("shown").is_null()
                    ? "masked by " + masked.at("mask").get<std::string>()
                    : fmt::format("masked, so that “{}” reads “{}”", masked.at("example").get<std::string>(),
                                  masked.at("shown").get<std::string>());
    }
    return words;
}

}  // namespace

Json policy_effect(Store& store, db::Connection& db, const PolicyVersion& version) {
    const auto [spec, errors] = parse_policy_spec(version.principal.kind, version.spec_json(), script_masks(store));
    // A stored specification may no longer parse, for instance when a script mask it uses is gone.
    // Null then stands for an effect that is not known.
    if (!errors.empty()) return nullptr;
    Json tables = Json::array(), hidden = Json::array(), kept = Json::array();
    for (const auto& [table, columns] : user_tables(db)) {
        // Hidden is decided before the search for a rule; a table that is shown and has no rule is
        // kept as it is.
        if (!spec.shows_table(table)) {
            hidden.push_back(table);
        } else if (spec.find(table)) {
            tables.push_back(table_effect(spec, table, columns));
        } else {
            kept.push_back(table);
        }
    }
    const auto people = bound_people(db, version.principal);
    return {{"people", people},
            {"bound_alone", bound_alone(db, version.policy, people)},
            {"tables", std::move(tables)},
            {"hidden_tables", std::move(hidden)},
            {"kept_tables", std::move(kept)}};
}

Json effect_changes(const Json& before, const Json& after) {
    Json changes = Json::array();
    // An unknown effect cannot be compared, so an empty list does not prove that the two are
    // alike.
    if (before.is_null() || after.is_null()) return changes;
    const auto earlier = in_words(before), later = in_words(after);
    // Names from both sides are gathered, so that what only one of them has is compared too. The
    // set also sorts them, which puts a table before its own columns.
    std::set<std::string> names;
    for (const auto* words : {&earlier, &later})
        for (const auto& [name, word] : *words) names.insert(name);
    const auto word_of = [](const auto& words, const std::string& name) {
        const auto found = words.find(name);
        return found == words.end() ? std::string("hidden") : found->second;
    };
    for (const auto& name : names) {
        const auto was = word_of(earlier, name), is = word_of(later, name);
        // The columns of a table that vanishes go without saying.
        const auto dot = name.find('.');
        // When `orders` becomes hidden, there is one change for "orders" and none for
        // "orders.email".
        if (was == is || (dot != name.npos && word_of(later, name.substr(0, dot)) == "hidden")) continue;
        changes.push_back({{"what", name}, {"before", was}, {"after", is}});
    }
    return changes;
}

}  // namespace tavro
