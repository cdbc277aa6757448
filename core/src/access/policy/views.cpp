#include "policy/views.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/crypto.h"
#include "base/text.h"
#include "db/sql.h"
#include "policy/repeating_columns.h"

namespace tavro {

namespace {

// Keeps SQLite from merging a policy's view into the caller's statement, where the statement's own conditions could run
// on rows that the policy filters out, and tell of them by failing. An offset is the cheapest of SQLite's barriers:
// rows still stream, one by one. Conditions that cannot fail pass it, so that they use an index (third_party/patches).
constexpr std::string_view kBarrier = " LIMIT -1 OFFSET 0";

// Stands for a column's value where the caller gets none.
constexpr std::string_view kWithheld = "NULL";

constexpr std::string_view kViewHead = "CREATE VIEW ";

// What one view selects, column by column.
struct Stage {
    std::vector<VisibleColumn> columns;
    std::vector<std::string> expressions;
    bool every_row = true;

    void add(VisibleColumn column, std::string expression) {
        columns.push_back(std::move(column));
        expressions.push_back(std::move(expression));
    }
    // Where nothing is hidden or masked there is nothing to tell of, and no barrier is needed.
    std::string select(std::string_view from, const std::string& filter = "1") const {
        bool needs_barrier = filter != "1";
        std::string items;
        for (std::size_t i = 0; i < columns.size(); ++i) {
            items += fmt::format("{}{} AS {}", i ? ", " : "", expressions[i], sql::ident(columns[i].name));
            needs_barrier = needs_barrier || !(columns[i].plain || expressions[i] == kWithheld);
        }
        return fmt::format("SELECT {} FROM {} AS t{}{}", items, from, filter == "1" ? "" : " WHERE " + filter,
                           needs_barrier ? kBarrier : "");
    }
};

std::string stored_value(const std::string& column) { return "t." + sql::ident(column); }

bool allows(const ColumnRule& rule) { return rule.treatment == ColumnRule::Treatment::allow; }

std::string shown_value(const ColumnRule& rule, const std::string& column) {
    return allows(rule) ? stored_value(column) : mask_call(rule.mask, stored_value(column));
}

// One column under the team rules that show it. A row may be visible to some of the teams only: the first team that
// allows the column and sees the row decides, else the first that masks it.
struct TeamColumn {
    std::string name;
    // The rules that show the column, each with its row filter. Those that allow it come first.
    std::vector<std::pair<const ColumnRule*, const std::string*>> rules;

    TeamColumn(const std::string& column, const std::vector<TeamRule>& team_rules) : name(column) {
        for (const auto& team : team_rules)
            if (const auto* rule = team.column(column)) rules.emplace_back(rule, &team.filter);
        std::ranges::stable_partition(rules, [](const auto& rule) { return allows(*rule.first); });
    }

    bool allowed_by_all(std::size_t teams) const {
        return std::cmp_equal(std::ranges::count_if(rules, [](const auto& rule) { return allows(*rule.first); }),
                              teams);
    }

    // Where all teams of the table allow the column it needs no CASE, which would keep a look-up from its index.
    std::string expression(std::size_t teams) const {
        if (teams == 1 || allowed_by_all(teams)) return shown_value(*rules.front().first, name);
        std::string cases;
        for (const auto& [rule, filter] : rules)
            cases += fmt::format("WHEN ({}) THEN {} ", *filter, shown_value(*rule, name));
        return fmt::format("CASE {}ELSE NULL END", cases);
    }

    std::optional<std::string> mask() const {
        const auto& first = *rules.front().first;
        if (allows(first)) return std::nullopt;
        const bool one_mask = std::ranges::all_of(rules, [&](const auto& rule) { return *rule.first == first; });
        return one_mask ? describe_mask(first.mask) : "masked";
    }

    bool plain() const {
        return std::ranges::any_of(rules, [](const auto& rule) { return allows(*rule.first) && *rule.second == "1"; });
    }

    bool keyed() const {
        return std::ranges::any_of(rules, [](const auto& rule) { return rule.first->mask.keyed; });
    }
};

std::string any_filter(const std::vector<TeamRule>& rules) {
    const bool shows_every_row = std::ranges::any_of(rules, [](const TeamRule& rule) { return rule.filter == "1"; });
    if (rules.empty() || shows_every_row) return "1";
    if (rules.size() == 1) return rules.front().filter;
    std::vector<std::string> filters;
    for (const auto& rule : rules) filters.push_back('(' + rule.filter + ')');
    return join(filters, " OR ");
}

Stage team_stage(const Person& person, const std::string& table, const std::vector<std::string>& columns,
                 const std::vector<TeamRule>& rules) {
    Stage stage;
    for (const auto& name : columns) {
        const TeamColumn column(name, rules);
        if (column.rules.empty() || person.hides_column(table, name)) continue;
        const bool unmasked = column.plain() || column.allowed_by_all(rules.size());
        stage.add({name, column.mask(), column.plain(), unmasked, !unmasked && column.keyed()},
                  column.expression(rules.size()));
    }
    stage.every_row = std::ranges::any_of(rules, [](const TeamRule& rule) { return rule.filter == "1"; });
    return stage;
}

Stage plain_stage(const Person& person, const std::string& table, const std::vector<std::string>& columns) {
    Stage stage;
    for (const auto& name : columns)
        if (!person.hides_column(table, name)) stage.add({name, std::nullopt, true, true}, stored_value(name));
    return stage;
}

Stage client_stage(const Stage& before, const TableRule& table) {
    Stage stage;
    stage.every_row = before.every_row;
    for (const auto& column : before.columns) {
        const auto rule = table.columns.find(column.name);
        if (rule == table.columns.end()) {
            if (!table.unlisted_columns_hidden) stage.add(column, stored_value(column.name));
        } else if (rule->second.treatment == ColumnRule::Treatment::mask) {
            const auto mask = describe_mask(rule->second.mask);
            stage.add({.name = column.name,
                       .mask = column.mask ? fmt::format("{} then {}", *column.mask, mask) : mask,
                       .keyed = column.keyed || rule->second.mask.keyed},
                      shown_value(rule->second, column.name));
        }
    }
    return stage;
}

// Whether the stage shows every one of the table's columns unmasked, apart from the system's.
bool shows_every_column(const Stage& stage, const std::vector<std::string>& columns) {
    return std::ranges::all_of(columns, [&](const std::string& name) {
        const auto shown = std::ranges::find(stage.columns, name, &VisibleColumn::name);
        return name.starts_with('_') || (shown != stage.columns.end() && shown->unmasked);
    });
}

// Makes one of kRepeatingColumns NULL for a caller from whom another column is kept.
void withhold_repeating(Stage& stage, const std::vector<std::string>& columns, std::string_view repeating) {
    const auto column = std::ranges::find(stage.columns, repeating, &VisibleColumn::name);
    if (column == stage.columns.end() || shows_every_column(stage, columns)) return;
    column->plain = column->unmasked = false;
    stage.expressions[column - stage.columns.begin()] = kWithheld;
}

class ViewBuilder {
  public:
    ViewBuilder(const Person& person, const EffectivePolicy& policy, std::string_view prefix)
        : person_(person), policy_(policy), prefix_(prefix) {}

    PolicyViews build() {
        for (const auto& [table, columns] : policy_.tables) {
            if (person_.hides_table(table)) continue;
            if (const auto reason = policy_.being_checked(table)) {
                result_.visible[table].being_checked = *reason;
            } else if (policy_.shows_table(table)) {
                add_table(table, columns);
            }
        }
        return std::move(result_);
    }

    std::string select(const std::string& table, const std::string& condition) {
        if (policy_.shows_table(table)) add_table(table, policy_.tables.at(table), condition);
        if (result_.views.empty()) throw Error(fmt::format("table '{}' unknown.", table));
        const auto shown = std::move(result_.views.back());
        result_.views.pop_back();
        std::vector<std::string> stages;
        for (const auto& view : result_.views)
            stages.push_back(fmt::format("{} AS ({})", sql::ident(view.name), view.select));
        return fmt::format("WITH {} {}", join(stages, ", "), shown.select);
    }

  private:
    void add_table(const std::string& table, const std::vector<std::string>& columns,
                   const std::string& condition = "1") {
        const auto rules = policy_.team_rules(table);
        const auto granted =
            rules.empty() ? plain_stage(person_, table, columns) : team_stage(person_, table, columns, rules);
        const auto* rule = policy_.client ? policy_.client->spec.find(table) : nullptr;
        auto shown = rule ? client_stage(granted, *rule) : granted;
        if (shown.columns.empty()) return;
        // The provider's record stays where a person approved a rule that names it. A team is granted named columns
        // only. No rule lifts a hidden entry.
        const bool raw_is_named = rule ? rule->columns.contains(std::string(kProvidersRecord)) : !rules.empty();
        const auto is_hidden = [&](const std::string& name) {
            return !name.starts_with('_') && person_.hides_column(table, name);
        };
        const bool raw_stays = raw_is_named && std::ranges::none_of(columns, is_hidden);
        for (const auto repeating : kRepeatingColumns)
            if (repeating != kProvidersRecord || !raw_stays) withhold_repeating(shown, columns, repeating);

        // The stages are views and not common table expressions, because only in a view does SQLite skip the columns,
        // and so the masks, that a statement does not use.
        auto filter = any_filter(rules);
        if (condition != "1") filter = fmt::format("({}) AND ({})", condition, filter);
        auto last = add_view(1, table, (rule ? granted : shown).select("main." + sql::ident(table), filter));
        if (rule) last = add_view(2, table, shown.select(last));
        result_.views.push_back({table, table, "SELECT * FROM " + last});
        const bool every_column = shows_every_column(shown, columns);
        result_.visible[table] = {
            .columns = std::move(shown.columns), .every_row = shown.every_row, .every_column = every_column};
    }

    // Adds one stage's view and gives its quoted name.
    std::string add_view(int stage, const std::string& table, std::string select) {
        result_.views.push_back({fmt::format("{}{}_{}", prefix_, stage, table), table, std::move(select)});
        return sql::ident(result_.views.back().name);
    }

    const Person& person_;
    const EffectivePolicy& policy_;
    const std::string_view prefix_;
    PolicyViews result_;
};

void create_policy_views(db::Connection& db, const std::vector<PolicyViews::View>& views) {
    for (const auto& view : views) {
        try {
            db.run(fmt::format("CREATE TEMP VIEW {} AS {}", sql::ident(view.name), view.select));
        } catch (const db::Error& error) {
            throw Error(fmt::format("policy view '{}' cannot be created: {}", view.table, error.message()));
        }
    }
}

// Copies the people's own views as TEMP views. Only a TEMP view resolves a table's name to the policy's view of it. A
// persisted view was computed from all rows, so it is computed anew from what its SQL reads now.
void create_workspace_views(db::Connection& db, const Person& person) {
    std::vector<std::string> statements;
    for (auto& row : db.query("SELECT t.name, m.sql, p.sql FROM _tavro_tables t JOIN main.sqlite_master m"
                              " ON m.type='view' AND m.name=t.name LEFT JOIN _tavro_matviews p ON p.name=t.name"
                              " WHERE t.kind='view'")) {
        if (person.hides_table(row.view(0))) continue;
        if (!row.is_null(2)) {
            statements.push_back(fmt::format("CREATE TEMP VIEW {} AS {}", sql::ident(row.view(0)), row.view(2)));
        } else if (row.view(1).starts_with(kViewHead)) {
            // SQLite stores a view under this head, however it was typed.
            statements.push_back("CREATE TEMP VIEW " + row.text(1).substr(kViewHead.size()));
        }
    }
    for (const auto& statement : statements) {
        try {
            db.run(statement);
        } catch (const db::Error&) {
            // Without its TEMP view the name leads to the workspace's own, which the authorizer refuses.
        }
    }
}

// A rule that names a table plainly reads the view of whichever policy governs that table. The trial of a policy has a
// view of that name for every table, so that the authorizer meets the plain name wherever it stands.
void create_stand_ins(db::Connection& db, const EffectivePolicy& policy) {
    std::set<std::string> named;
    for (const auto& team : policy.teams)
        for (const auto& [table, rule] : team.spec.tables) named.merge(tables_read(team.spec, rule, team.principal));
    for (const auto& [table, columns] : policy.tables) {
        if (!named.contains(ascii_lower(table))) continue;
        db.run(fmt::format("CREATE TEMP VIEW {}({}) AS SELECT {}", sql::ident(table), sql::idents(columns),
                           join(std::vector<std::string>(columns.size(), "NULL"), ",")));
    }
}

VisibleTables::const_iterator entry_of(const VisibleTables& tables, std::string_view name) {
    const auto exact = tables.find(std::string(name));
    if (exact != tables.end()) return exact;
    return std::ranges::find_if(tables, [&](const auto& candidate) { return ascii_iequals(candidate.first, name); });
}

PolicyGuard make_guard(db::Connection& db, const EffectivePolicy& policy, const InstalledViews& installed,
                       PolicySql sql) {
    PolicyGuard guard;
    guard.prefix = installed.prefix;
    guard.sql = sql;
    guard.refusals = installed.refusals;
    guard.shows_order = [visible = installed.visible](auto table, auto column) {
        return shows_order(visible, table, column);
    };
    for (const auto& [table, columns] : policy.tables) guard.base_tables.insert(ascii_lower(table));
    for (const auto& [table, shown] : installed.visible)
        if (!shown.being_checked.empty()) guard.being_checked.emplace(ascii_lower(table), shown.being_checked);
    for (auto& row : db.query("SELECT lower(name) FROM main.sqlite_master WHERE type IN ('table','view')"
                              " EXCEPT SELECT lower(name) FROM temp.sqlite_master"))
        guard.bare_names.insert(row.text(0));
    return guard;
}

}  // namespace

const VisibleColumn* VisibleTable::find(std::string_view column) const {
    const auto found =
        std::ranges::find_if(columns, [&](const auto& candidate) { return ascii_iequals(candidate.name, column); });
    return found == columns.end() ? nullptr : &*found;
}

const VisibleTable* find_table(const VisibleTables& tables, std::string_view name) {
    const auto found = entry_of(tables, name);
    if (found == tables.end()) return nullptr;
    if (!found->second.being_checked.empty()) throw Unfinished(found->second.being_checked);
    return &found->second;
}

bool shows_order(const VisibleTables& tables, std::string_view table, std::string_view column) {
    const auto shown = entry_of(tables, table);
    if (shown == tables.end() || !shown->second.being_checked.empty()) return true;
    const auto* values = shown->second.find(column);
    return values && values->unmasked;
}

PolicyViews build_policy_views(const Person& person, const EffectivePolicy& policy, std::string_view prefix) {
    return ViewBuilder(person, policy, prefix).build();
}

std::string select_as_shown(const Person& person, const EffectivePolicy& policy, const std::string& table,
                            const std::string& condition) {
    return ViewBuilder(person, policy, "_tpx_").select(table, condition);
}

std::string InstalledViews::scrub(std::string_view message) const {
    std::string text(message);
    for (const auto* mark : {"0_", "1_", "2_", ""}) text = replace_all(text, prefix + mark, "");
    return text;
}

std::string InstalledViews::tried(std::string_view table) const { return fmt::format("{}0_{}", prefix, table); }

InstalledViews install_policy_views(Store& store, db::Connection& db, const Person& person,
                                    const EffectivePolicy& policy, PolicySql sql) {
    // SQLite reads the names in a view by this start of its own name, too (third_party/patches).
    InstalledViews installed{.prefix = fmt::format("_tp{}_", random_hex(8)),
                             .visible = {},
                             .refusals = std::make_shared<Refusals>(),
                             .authorizer = {}};
    db.batch("PRAGMA query_only=OFF;");
    install_policy_functions(store, db, person.email);
    auto built = build_policy_views(person, policy, installed.prefix);
    if (sql == PolicySql::tried) {
        for (auto& view : built.views)
            if (view.name == view.table) view.name = installed.tried(view.table);
        create_stand_ins(db, policy);
    } else {
        create_workspace_views(db, person);
    }
    create_policy_views(db, built.views);
    db.batch("PRAGMA query_only=ON;");
    installed.visible = std::move(built.visible);
    installed.authorizer = policy_authorizer(make_guard(db, policy, installed, sql));
    db.set_authorizer(installed.authorizer);
    return installed;
}

Json policy_table_summary(const PolicySpec& spec, const RowScopes& scopes) {
    Json summary = Json::object();
    for (const auto& [table, filter] : scopes.filters) {
        Json columns = Json::object();
        for (const auto& [column, rule] : spec.tables.at(table).columns) columns[column] = describe_column_rule(rule);
        summary[table] = Json{{"visible_when", filter}, {"columns", std::move(columns)}};
    }
    return summary;
}

}  // namespace tavro
