#include "govern/compilation.h"

#include <fmt/format.h>

#include "base/text.h"
#include "db/connection.h"
#include "db/limits.h"
#include "db/sql.h"
#include "guard/authorizers.h"
#include "policy/views.h"

namespace tavro {

namespace {

std::string table_path(const std::string& table) { return "$.tables." + table; }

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
    if (principal.kind == PolicyKind::team) {
        effective.teams.push_back(std::move(policy));
    } else {
        effective.client = std::move(policy);
    }
    return effective;
}

// Absent when the table's view can be read.
std::optional<std::string> view_problem(db::Connection& db, const InstalledViews& views, const std::string& table) {
    views.refusals->clear();
    try {
        db.prepare(fmt::format("SELECT * FROM {} LIMIT 0", sql::ident(table)));
        return std::nullopt;
    } catch (const db::Error& error) {
        const auto& reasons = *views.refusals;
        return views.scrub(reasons.empty() ? error.message() : refusal_text(reasons));
    }
}

std::vector<SpecError> view_errors(db::Connection& db, const InstalledViews& views, const CompiledPolicy& compiled) {
    std::vector<SpecError> errors;
    for (const auto& [table, filter] : compiled.scopes.filters) {
        if (views.visible.contains(table)) {
            if (const auto problem = view_problem(db, views, table))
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

std::vector<SpecError> try_views(Store& store, Reader& db, const EffectivePolicy& policy,
                                 const CompiledPolicy& compiled) {
    db.spent();
    try {
        return db::within_limits(*db, db::kLongTime, [&] {
            const auto views = install_policy_views(store, *db, sample_member(), policy, PolicySql::tried);
            return view_errors(*db, views, compiled);
        });
    } catch (const Error& error) {
        // A syntax error makes the creation of the views fail. The agent is told of it like any other error of the
        // policy.
        return {{"$", error.what()}};
    }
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
    compiled.errors = undefined_transform_masks(spec, db->texts("SELECT name FROM _tavro_transforms"));
    if (!compiled.valid()) return compiled;

    auto tables = user_tables(*db);
    compiled.scopes = compile_row_scopes(compiled.spec, principal.name, tables);
    compiled.errors = scope_errors(compiled.scopes);
    if (compiled.valid())
        compiled.errors = try_views(store, db, candidate(principal, compiled, std::move(tables)), compiled);
    return compiled;
}

}  // namespace tavro
