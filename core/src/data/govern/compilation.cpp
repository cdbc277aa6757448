/*
 * Turns a policy's specification into a compiled form that has been checked against the tables.
 * compile_policy goes through stages (parsing, transform masks, row scopes, views) and stops at
 * the first that reports errors, so a later stage can build on the earlier ones. The last stage,
 * view_errors, makes the views for an invented member whom this policy alone binds, and has each
 * one prepared. Errors travel as a path with a message, and table_at gets the table's name back
 * out of such a path.
 */
#include "govern/compilation.h"

#include <fmt/format.h>

#include "base/text.h"
#include "db/connection.h"
#include "db/limits.h"
#include "db/sql.h"
#include "guard/authorizers.h"
#include "guard/errors.h"

#include "policy/views.h"

namespace tavro {

namespace {

// table_path puts this before a table's name and table_at takes it off again, so both depend on
// the same text.
constexpr std::string_view kTables = "$.tables.";

std::string table_path(const std::string& table) { return std::string(kTables).append(table); }

std::vector<SpecError> scope_errors(const RowScopes& scopes) {
    std::vector<SpecError> errors;
    for (const auto& [table, problem] : scopes.problems) errors.push_back({table_path(table), problem});
    return errors;
}

// The effective policy of a caller whom only this policy binds.
EffectivePolicy candidate(const Principal& principal, const CompiledPolicy& compiled, UserTables tables) {
    AppliedPolicy policy{.name = "candidate",
                         .principal = principal.name,
                         .version = 0,
                         .spec = compiled.spec,
                         .scopes = compiled.scopes};
    EffectivePolicy effective;
    effective.tables = std::move(tables);
    // The slot of the other kind stays empty, so the views are built from this policy and nothing
    // else.
    if (principal.kind == PolicyKind::team) {
        effective.teams.push_back(std::move(policy));
    } else {
        effective.client = std::move(policy);
    }
    return effective;
}

// Absent when the table's view can be read.
std::optional<std::string> view_problem(db::Connection& db, const InstalledViews& views, const std::string& table,
                                        std::string_view filter) {
    // The list is shared by all the tables of one check. Without this, a refusal noted for an
    // earlier table would be given as the reason for this one.
    views.refusals->clear();
    try {
        // Preparing is enough to have the names in the view resolved; the statement is never run.
        db.prepare(fmt::format("SELECT * FROM {} LIMIT 0", sql::ident(views.tried(table))));
        return std::nullopt;
    } catch (const db::Error& error) {
        const auto& reasons = *views.refusals;
        // A noted refusal tells more than the database's own message, so it comes first. Either
        // text goes through scrub before it is returned.
        const auto message =
            views.scrub(reasons.empty() ? error.message() : refusal_text(reasons, /*sees_everything=*/true));
        if (message.starts_with("no such column: ") && lower(filter).find("select") != std::string::npos)
            return message + " (in a subquery t.<column> is the row itself, unless a table there has the name t)";
        return message;
    }
}

std::vector<SpecError> errors_of(db::Connection& db, const InstalledViews& views, const CompiledPolicy& compiled) {
    std::vector<SpecError> errors;
    for (const auto& [table, filter] : compiled.scopes.filters) {
        // A table with a row filter but no visible view is an error for a team's policy only. A
        // client's policy passes over it.
        if (views.visible.contains(table)) {
            if (const auto problem = view_problem(db, views, table, filter))
                errors.push_back({table_path(table),
                                  "the generated view is not valid or reads what a policy may not read: " + *problem});
        } else if (compiled.spec.kind == PolicyKind::team) {
            errors.push_back(
                {table_path(table) + ".columns",
                 "no column of this table is visible: list at least one column as \"allow\" or {\"mask\": ..}"});
        }
    }
    return errors;
}

}  // namespace

Person sample_member() {
    return {.email = "sample.member@tavro.invalid", .hidden = {}, .client = {}, .rights = {"read"}};
}

CompiledPolicy compile_policy(Store& store, const Principal& principal, const Json& spec) {
    auto parsed = parse_policy_spec(principal.kind, spec, script_masks(store));
    CompiledPolicy compiled{.spec = std::move(parsed.spec), .scopes = {}, .errors = std::move(parsed.errors)};
    if (!compiled.valid()) return compiled;

    auto db = store_reader(store);
    // Assigning loses nothing here or below: the list is known to be empty, or the function would
    // have returned.
    compiled.errors = undefined_transform_masks(spec, db->texts("SELECT name FROM _tavro_transforms"));
    if (!compiled.valid()) return compiled;

    auto tables = user_tables(*db);
    compiled.scopes = compile_row_scopes(compiled.spec, principal.name, tables);
    compiled.errors = scope_errors(compiled.scopes);
    if (compiled.valid()) compiled.errors = view_errors(store, principal, compiled, std::move(tables));
    return compiled;
}

// "$.tables.orders.columns.email" gives "orders", and "$.tables.orders" does too, because without
// ".columns" the rest is taken to its end. "$" comes back as it is.
std::string table_at(std::string_view path) {
    if (path.starts_with(kTables)) path.remove_prefix(kTables.size());
    return std::string(path.substr(0, path.find(".columns")));
}

std::vector<SpecError> view_errors(Store& store, const Principal& principal, const CompiledPolicy& compiled,
                                   UserTables tables) {
    const auto policy = candidate(principal, compiled, std::move(tables));
    auto db = store_reader(store);
    db.spent();
    try {
        return db::within_limits(*db, db::kLongTime, [&] {
            const auto views = install_policy_views(store, *db, sample_member(), policy, PolicySql::tried);
            return errors_of(*db, views, compiled);
        });
    } catch (const Error& error) {
        // A check that did not finish says nothing about the policy, so it must not turn into one
        // of its errors.
        if (is_unfinished(error)) throw;
        // A syntax error makes the creation of the views fail. The agent is told of it like any other error of the
        // policy.
        return {{"$", error.what()}};
    }
}

}  // namespace tavro
