/*
 * Saves proposed policies as drafts and tries them with leak probes. A proposal is normalized,
 * checked and compiled before the writer is taken; looking for conflicts and saving then happen
 * together. A test compiles the stored version afresh, refuses callers who could learn hidden
 * values from it, runs the probes and stores their report. Both work on the same rows of
 * `_tavro_policies` and `_tavro_policy_versions`, where a new proposal resets the test of the
 * draft it replaces.
 */
#include "govern/drafts.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "catalog/tables.h"
#include "db/sql.h"
#include "defs/visible_definitions.h"
#include "govern/compilation.h"
#include "govern/leak_probes.h"
#include "govern/records.h"
#include "govern/teams.h"
#include "policy/views.h"
#include "store/dependencies.h"

namespace tavro {

namespace {

constexpr std::size_t kShortestText = 20;

// Must run before check and refuse_conflicts, which compare the fields as they stand. " Claude "
// as a client becomes "claude"; a team's name is trimmed but keeps its case. The specification is
// not touched.
void normalize(PolicyProposal& proposal) {
    for (auto* text : {&proposal.name, &proposal.kind, &proposal.principal, &proposal.text})
        *text = std::string(trim(*text));
    if (proposal.kind == "client") proposal.principal = lower(proposal.principal);
}

// Throws at the first field that does not hold, and expects normalized fields: a client key passes
// only if client_label gives it back unchanged. policy_propose dereferences policy_kind later and
// relies on the check made here. Whether a team exists is not asked here, since that needs the
// database.
void check(const PolicyProposal& proposal) {
    if (!is_governed_name(proposal.name)) throw Error("`name`: letters, digits, space, - _ . (60 characters at most)");
    if (!policy_kind(proposal.kind)) throw Error("`kind` is \"team\" or \"client\"");
    if (proposal.principal.empty())
        throw Error("`principal`: a team name (kind=team) or an agent client key such as \"claude\" (kind=client)");
    if (proposal.kind == "client" && client_label(proposal.principal) != proposal.principal)
        throw Error(
            fmt::format("`principal`: no agent client has the key '{}'. A key is made of 1 to 40 letters, digits, '.', "
                        "'-' and '_', such as \"claude\"",
                        proposal.principal));
    if (char_count(proposal.text) < kShortestText)
        throw Error(
            "`text`: the rule in plain words (20 characters at least): it is what the person reads when they approve");
    if (proposal.kind == "team" && !is_governed_name(proposal.principal))
        throw Error("a team name is letters, digits, space, - _ .");
}

// Each team and each client has at most one policy, and a policy never changes whom it binds.
void refuse_conflicts(db::Connection& db, const PolicyProposal& proposal) {
    // A new name finds no row and passes. The name of a retired policy stays taken, even for the
    // same principal.
    for (auto& row : db.query("SELECT retired, kind, principal FROM _tavro_policies WHERE name=?", proposal.name)) {
        if (row.integer(0) != 0)
            throw Error(fmt::format("the policy '{}' is retired: use another name", proposal.name));
        if (row.view(1) != proposal.kind || row.view(2) != proposal.principal)
            throw Error(
                fmt::format("the policy '{}' is for {} '{}': its kind and principal do not change (propose a new name)",
                            proposal.name, row.view(1), row.view(2)));
    }
    // NOCASE keeps "Sales" and "sales" from having a policy each. Retired policies do not count,
    // so their principal is free for a policy with a new name, and the policy's own row is left
    // out so that it can get new versions.
    if (const auto other = db.find<std::string>("SELECT name FROM _tavro_policies WHERE kind=? "
                                                "AND principal=? COLLATE NOCASE AND retired=0 AND name<>?",
                                                proposal.kind, proposal.principal, proposal.name))
        throw Error(
            fmt::format("'{}' already has the policy '{}': propose a new version of it (same name) instead of a "
                        "second policy",
                        proposal.principal, *other));
}

// The tables whose rows the view shows. A persisted one may also have recorded some that it does not read any more, and
// that the caller does not see.
std::vector<std::string> tables_behind(db::Connection& db, const Sight& sight, const std::string& view) {
    std::vector<std::string> tables;
    // The list goes into a message to the caller, so a table that they do not see must be dropped
    // here and not named.
    for (const auto& name : with_recorded_sources(db, sources_of(db, "SELECT * FROM " + sql::ident(view))))
        if (sight.sees(name) && catalogued_table(db, name)) tables.push_back(name);
    return tables;
}

// A policy is for tables. An agent that names a view which it sees is told so, with the tables to name instead.
void explain_views(const Caller& caller, std::vector<SpecError>& errors) {
    auto db = store_reader(caller.store);
    for (auto& error : errors) {
        const auto name = table_at(error.path);
        const bool is_view = db->count("SELECT count(*) FROM _tavro_tables WHERE name=? AND kind='view'", name) > 0;
        // A view that the caller does not see keeps its first message; otherwise the answer would
        // confirm that it exists. Only the message is replaced, so the path still points to the
        // place in the specification.
        if (!is_view || !VisibleDefinitions(caller).contains_view(name)) continue;
        const auto tables = tables_behind(*db, caller.sight(), name);
        error.message = fmt::format("'{}' is a view, and policies are for tables: it reads {}", name,
                                    tables.empty() ? "none" : join(tables, ", "));
    }
}

// `replaced_draft` is true when the number existed before and its content is overwritten, and
// false when the number is new.
struct SavedVersion {
    std::int64_t number;
    bool replaced_draft;
};

// A proposal replaces the latest version unless a person approved that one. Only then does it get a new number.
SavedVersion next_version(db::Connection& db, const PolicyProposal& proposal, const std::string& author) {
    // With latest 3 and active 2, version 3 is overwritten. With latest 3 and active 3, the
    // proposal becomes version 4 and 3 stays as it was approved. Without an active version the
    // comparison is with an empty value, which differs from every number, so the latest one is
    // overwritten. A name without a row starts at version 1.
    for (auto& row :
         db.query("SELECT latest_version, active_version FROM _tavro_policies WHERE name=?", proposal.name)) {
        const auto latest = row.integer(0);
        if (row.maybe_integer(1) != latest) return {latest, true};
        db.run("UPDATE _tavro_policies SET latest_version=? WHERE name=?", latest + 1, proposal.name);
        return {latest + 1, false};
    }
    db.run("INSERT INTO _tavro_policies(name,kind,principal,latest_version,created_by) VALUES(?,?,?,1,?)",
           proposal.name, proposal.kind, proposal.principal, author);
    return {1, false};
}

SavedVersion save_draft(db::Connection& db, const PolicyProposal& proposal, const Json& generated_sql,
                        const std::string& author) {
    // Comes first because it also creates the policy's row or moves its latest version on. Both
    // writes need the same connection, so that the row and its version belong together.
    const auto version = next_version(db, proposal, author);
    // One text is both stored and hashed, so the hash fits exactly what the row holds.
    const auto spec = json_text(proposal.spec);
    // On a replaced draft the old report and status must go, since they were about another text.
    // `created_by` is missing from the update on purpose of the statement's shape: it keeps the
    // first author, while `compiled_by` names the latest. ?7 fills both on insertion.
    db.run(R"sql(
INSERT INTO _tavro_policy_versions(name,version,text,spec,sql,status,spec_hash,created_by,compiled_by)
VALUES(?1,?2,?3,?4,?5,'draft',?6,?7,?7)
ON CONFLICT(name,version) DO UPDATE SET text=excluded.text, spec=excluded.spec, sql=excluded.sql, status='draft',
    test_report=NULL, spec_hash=excluded.spec_hash, compiled_by=excluded.compiled_by)sql",
           proposal.name, version.number, proposal.text, spec, json_text(generated_sql),
           policy_spec_hash(proposal.text, spec), author);
    // A person must never be asked about a text that is gone.
    if (db.find<std::int64_t>("SELECT pending_version FROM _tavro_policies WHERE name=?", proposal.name) ==
        version.number)
        clear_request(db, proposal.name);
    return version;
}

// The version was loaded before the probes ran, and a proposal may have replaced it since;
// require_unchanged comes first so that a report is not stored with a text it was not made from.
// The condition on the status leaves a version alone that has become active or superseded in the
// meantime.
void save_test(db::Connection& db, const PolicyVersion& version, const Json& report, bool passed) {
    require_unchanged(db, version);
    db.run(
        "UPDATE _tavro_policy_versions SET test_report=?, status=?, spec_hash=? "
        "WHERE name=? AND version=? AND status IN ('draft','tested','pending')",
        json_text(report), passed ? "tested" : "draft", version.hash(), version.policy, version.number);
    // A version that failed is a draft again, so a request that still waits for the policy must
    // not outlive the test.
    if (!passed) clear_request(db, version.policy);
}

// Refuses conditions on values that the caller does not see. The test tells whether a row meets them, which would
// confirm every right guess.
void refuse_guesses(const Caller& caller, const RowScopes& scopes) {
    // The test can tell nothing new to somebody who sees everything.
    if (caller.sees_everything()) return;
    auto db = reader_with_policy_functions(caller.store, caller.person.email);
    for (const auto& [table, filter] : scopes.filters) {
        // This filter is true for every row and reads no value, so there is nothing to guess.
        if (filter == "1") continue;
        // The filter is tried as a condition on the table itself, under the alias t by which a
        // subquery can name the row. Selecting 1 means that only the columns in the filter count,
        // not the rest of the table.
        if (!reads_all_in_full(*db, caller.sight(),
                               fmt::format("SELECT 1 FROM main.{} AS t WHERE {}", sql::ident(table), filter)))
            throw Error(
                "this policy chooses rows by values that are kept from you, and its test would tell of them: somebody "
                "who sees them runs `policy_test`");
    }
}

}  // namespace

Json policy_propose(const Caller& caller, PolicyProposal proposal) {
    require_right(caller.person, "govern");
    normalize(proposal);
    check(proposal);
    if (proposal.kind == "team") require_team(*store_reader(caller.store), proposal.principal);

    // Compiling happens outside the writer, so a slow check does not hold it. The tables may
    // change afterwards, which is why policy_test compiles again.
    auto compiled = compile_policy(caller.store, {*policy_kind(proposal.kind), proposal.principal}, proposal.spec);
    explain_views(caller, compiled.errors);
    // Null for a specification with errors; the draft is stored with that null, and the answer
    // carries it too.
    const Json generated_sql = compiled.valid() ? policy_table_summary(compiled.spec, compiled.scopes) : Json(nullptr);
    // The search for conflicts shares the writer with the saving, so that no other proposal can
    // come between the two.
    const auto version = with_writer(caller.store, caller.person.email, [&](db::Connection& db) {
        refuse_conflicts(db, proposal);
        return save_draft(db, proposal, generated_sql, caller.person.email);
    });
    record_audit(caller.store, caller.person.email, "policy_propose", compiled.valid() ? "ok" : "invalid",
                 fmt::format("{}@{}", proposal.name, version.number));
    return {{"policy", proposal.name},
            {"version", version.number},
            {"status", "draft"},
            {"replaced_draft", version.replaced_draft},
            {"valid", compiled.valid()},
            {"errors", spec_errors_json(compiled.errors)},
            {"generated_sql", generated_sql},
            {"next", compiled.valid() ? "`policy_test(name)` runs the leak probes; then "
                                        "`policy_request_activation(name)` gives the link a person opens to approve it."
                                      : "fix every error (the path says where), then propose again."}};
}

Json policy_test(const Caller& caller, const std::string& name) {
    require_right(caller.person, "govern");
    const auto version = load_version(*store_reader(caller.store), name);
    // An active or superseded version was already decided on, and a new test must not alter its
    // record.
    if (version.status == "active" || version.status == "superseded")
        throw Error(fmt::format("version {} of '{}' is already {}: propose a change to create a new version",
                                version.number, name, version.status));

    // The tables may have changed since the proposal. When the specification no longer fits them,
    // the answer names the errors and the stored version keeps its status and report.
    const auto compiled = compile_policy(caller.store, version.principal, version.spec_json());
    if (!compiled.valid())
        return {{"policy", name},
                {"version", version.number},
                {"passed", false},
                {"errors", spec_errors_json(compiled.errors)},
                {"next", "the spec is no longer valid against the current tables: propose a fixed version"}};

    // Must come before the probes: their report, and even whether they pass, would already tell of
    // the hidden values.
    refuse_guesses(caller, compiled.scopes);
    const auto [verdict, report] = run_leak_probes(caller.store, version, compiled.spec);
    // Thrown before anything is saved, so an interrupted run neither passes nor fails the version,
    // and a former result stays.
    if (verdict == LeakVerdict::interrupted)
        throw Unfinished("the test was interrupted and proves nothing: run it again");
    // Anything but the JSON value true counts as failed.
    const bool passed = report.at("passed") == true;
    with_writer(caller.store, caller.person.email, [&](db::Connection& db) { save_test(db, version, report, passed); });
    record_audit(caller.store, caller.person.email, "policy_test", passed ? "ok" : "failed", version.label());
    return {{"policy", name},
            {"version", version.number},
            {"passed", passed},
            {"report", report},
            {"next", passed ? "`policy_request_activation(name)`"
                            : "the probes found a leak or a bad rule: see `failures`, fix the spec (`policy_propose`) "
                              "and test again"}};
}

}  // namespace tavro
