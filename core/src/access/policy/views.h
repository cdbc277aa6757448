#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "policy/authorizer.h"
#include "policy/effective.h"
#include "store/store.h"

// A caller who is bound by policies reads each table through a TEMP view of the same name, which shows the rows and
// columns that the policies grant, masked where they say so. Statements are never rewritten.
namespace tavro {

struct VisibleColumn {
    std::string name;
    // "mask(initial)"; absent when at least one team is shown the stored value.
    std::optional<std::string> mask;
    // Every row shows the stored value.
    bool plain = false;
    // Every row that the caller sees shows the stored value.
    bool unmasked = false;
    // Some rows show it through a keyed mask.
    bool keyed = false;
};

struct VisibleTable {
    std::vector<VisibleColumn> columns;  // in the table's order
    bool every_row = false;
    // Every column that is not the system's is shown, and unmasked.
    bool every_column = false;
    // Why the caller does not read the table yet. It then has no view, and find_table refuses it.
    std::string being_checked = {};

    // Null for a hidden column. Names compare without case.
    const VisibleColumn* find(std::string_view column) const;
};

// The visible tables by name. A table that is absent is invisible.
using VisibleTables = std::map<std::string, VisibleTable>;
// Null for an invisible table. Names compare without case. Throws Unfinished for one whose policies are being checked.
const VisibleTable* find_table(const VisibleTables& tables, std::string_view name);
// Whether the rows of a table may come in the order of a column's values. Those of an invisible table reach nobody:
// only the policies' own conditions read them.
bool shows_order(const VisibleTables& tables, std::string_view table, std::string_view column);

struct PolicyViews {
    struct View {
        std::string name;
        std::string table;
        std::string select;
    };
    std::vector<View> views;  // each before those that read it
    VisibleTables visible;
};

// Base tables are read inside views whose names start with the prefix: the authorizer knows a policy's reads by it.
PolicyViews build_policy_views(const Person& person, const EffectivePolicy& policy, std::string_view prefix);

// A SELECT of the rows of a visible table that meet the condition, filtered and masked as the caller sees them. The
// condition is SQL over the stored table, whose alias is t. The SELECT needs a reader that has the policy functions and
// no authorizer.
std::string select_as_shown(const Person& person, const EffectivePolicy& policy, const std::string& table,
                            const std::string& condition);

// The views of one connection.
struct InstalledViews {
    std::string prefix;
    VisibleTables visible;
    std::shared_ptr<Refusals> refusals;
    db::Connection::Authorizer authorizer;

    // Removes the secret prefix from a database message, so that an agent may read it.
    std::string scrub(std::string_view message) const;
    // The name of a table's view while its policy is tried. Plain names then belong to views that no rule may read.
    std::string tried(std::string_view table) const;
};

// Creates the caller's views and sets their authorizer: from then on the connection reads only what this caller sees.
// It must be a reader that is spent() or will be equipped().
InstalledViews install_policy_views(Store& store, db::Connection& db, const Person& person,
                                    const EffectivePolicy& policy, PolicySql sql = PolicySql::served);

// {table: {"visible_when": .., "columns": {column: rule}}} for the person who approves.
Json policy_table_summary(const PolicySpec& spec, const RowScopes& scopes);

}  // namespace tavro
