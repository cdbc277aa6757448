#include "govern/approvals.h"

#include <fmt/format.h>

#include "base/crypto.h"
#include "govern/compilation.h"
#include "govern/leak_probes.h"
#include "govern/probed_tables.h"
#include "govern/recheck.h"
#include "govern/records.h"
#include "govern/teams.h"
#include "net/http.h"

namespace tavro {

namespace {

constexpr std::size_t kTokenBytes = 24;

std::string digest_text(std::string_view token) { return hex(sha256(token)); }

// A version stays 'pending' when its approval failed, or when another request took the place of its own.
bool waits_for_decision(db::Connection& db, const PolicyVersion& version) {
    return db.find<std::int64_t>(
               "SELECT pending_version FROM _tavro_policies WHERE name=? AND pending_action='activate'",
               version.policy) == version.number;
}

// Refuses a version that has not passed its test. It runs in the transaction that records the request.
void require_tested(db::Connection& db, const PolicyVersion& version) {
    if (version.status == "pending" && waits_for_decision(db, version))
        throw Error(
            fmt::format("version {} of '{}' waits for a person's decision, and its link is shown only once. If the "
                        "link is lost, run `policy_test` again, then ask for a new one",
                        version.number, version.policy));
    if (version.status != "tested")
        throw Error(fmt::format("version {} of '{}' is '{}': `policy_test` must pass on this exact version first",
                                version.number, version.policy, version.status));
    const auto report = parse_json(version.test_report.value_or("")).value_or(nullptr);
    if (member(report, "passed") != true) throw Error("the test report did not pass");
    if (db.find<std::string>("SELECT spec_hash FROM _tavro_policy_versions WHERE name=? AND version=?", version.policy,
                             version.number) != version.hash())
        throw Error("the policy changed since its test: test it again");
}

std::int64_t version_to_activate(db::Connection& db, const std::string& policy) {
    const auto version = load_version(db, policy);
    require_tested(db, version);
    db.run("UPDATE _tavro_policy_versions SET status='pending' WHERE name=? AND version=?", policy, version.number);
    return version.number;
}

std::int64_t version_to_retire(db::Connection& db, const std::string& policy) {
    load_version(db, policy);
    const auto active = db.find<std::int64_t>("SELECT active_version FROM _tavro_policies WHERE name=?", policy);
    if (!active) throw Error(fmt::format("'{}' has no active version to retire", policy));
    return *active;
}

Json request_approval(const Caller& caller, const std::string& policy, std::string_view address,
                      std::string_view action, std::int64_t (*choose_version)(db::Connection&, const std::string&)) {
    require_right(caller.person, "govern");
    const auto token = random_hex(kTokenBytes);
    const auto version = with_writer(caller.store, caller.person.email, [&](db::Connection& db) {
        const auto chosen = choose_version(db, policy);
        db.run(
            "UPDATE _tavro_policies SET pending_action=?, pending_version=?, pending_hash=?, "
            "pending_at=datetime('now') WHERE name=?",
            action, chosen, digest_text(token), policy);
        return chosen;
    });
    record_audit(caller.store, caller.person.email, fmt::format("policy_request_{}", action), "ok",
                 fmt::format("{}@{}", policy, version));
    return {{"policy", policy},
            {"version", version},
            {"requested", action},
            {"active", action == "retire"},
            {"approval_link",
             fmt::format("{}/console#policy={}/{}/{}/{}", address, net::percent_encode(caller.store.workspace()),
                         net::percent_encode(policy), version, token)},
            {"next",
             "give this link to a person with administrator access: the console shows the text, the spec, the "
             "generated SQL, the test report and the difference with the active version; only their approval changes "
             "anything. The link works once."}};
}

// What the link asks for. Refuses one that is not good, or no longer.
std::string requested_action(db::Connection& db, const PolicyDecision& decision) {
    for (auto& row : db.query("SELECT pending_action, pending_version, pending_hash FROM _tavro_policies WHERE name=?",
                              decision.policy)) {
        if (row.is_null(0) || row.is_null(1) || row.is_null(2)) throw Error("no request is waiting for this policy");
        // Both digests are hashed once more, so that they have one length and compare in constant time, whatever is
        // stored.
        const bool same_token = equal_digests(sha256(row.view(2)), sha256(digest_text(decision.token)));
        if (row.integer(1) != decision.version || !same_token)
            throw Error("the request that waits for this policy has another link: ask the agent for it");
        return row.text(0);
    }
    throw Error(fmt::format("policy '{}' unknown", decision.policy));
}

// Call it in the transaction that carries out the decision, so that no second one can pass.
void spend_link(db::Connection& db, const PolicyDecision& decision) {
    requested_action(db, decision);
    clear_request(db, decision.policy);
}

struct ApprovalRequest {
    std::string action;
    PolicyVersion version;
};

ApprovalRequest waiting_request(Store& store, const PolicyDecision& decision) {
    auto db = store_reader(store);
    const db::Transaction snapshot(*db);
    auto action = requested_action(*db, decision);
    return {std::move(action), load_version(*db, decision.policy, decision.version)};
}

Json reject(Store& store, const PolicyDecision& decision, const PolicyVersion& version, const std::string& actor) {
    with_writer(store, actor, [&](db::Connection& db) {
        spend_link(db, decision);
        db.run("UPDATE _tavro_policy_versions SET status='draft' WHERE name=? AND version=? AND status='pending'",
               version.policy, version.number);
    });
    record_audit(store, actor, "policy_reject", "ok", version.label());
    return {{"policy", version.policy}, {"version", version.number}, {"rejected", true}};
}

Json retire(Store& store, const PolicyDecision& decision, const PolicyVersion& version, const std::string& actor) {
    const bool was_active = with_writer(store, actor, [&](db::Connection& db) {
        spend_link(db, decision);
        const auto retired = db.run(
            "UPDATE _tavro_policies SET retired=1, active_version=NULL, broken=0 WHERE name=? AND active_version=?",
            version.policy, version.number);
        if (retired == 0) return false;
        db.run("UPDATE _tavro_policy_versions SET status='retired' WHERE name=? AND status='active'", version.policy);
        return true;
    });
    if (!was_active)
        throw Error(fmt::format("version {} of '{}' is no longer active: request the retirement again", version.number,
                                version.policy));
    record_audit(store, actor, "policy_retire", "ok", version.policy);
    recheck_active_policies(store);
    return {{"policy", version.policy}, {"retired", true}};
}

// What the leak probes proved of a version.
struct Proof {
    UserTables tables;  // as they were before the probes, so that one created while they run counts as new
    TableDigests passed;
    Json report;
};

void put_in_force(db::Connection& db, const PolicyVersion& version, const Proof& proof, const std::string& actor) {
    require_unchanged(db, version);
    if (version.principal.kind == PolicyKind::team) require_team(db, version.principal.name);
    db.run("UPDATE _tavro_policy_versions SET status='superseded' WHERE name=? AND status='active'", version.policy);
    db.run(
        "UPDATE _tavro_policy_versions SET status='active', approved_by=?, approved_at=datetime('now'), snapshot=?, "
        "passed=?, test_report=? WHERE name=? AND version=?",
        actor, Json(proof.tables), Json(proof.passed), proof.report, version.policy, version.number);
    db.run("UPDATE _tavro_policies SET active_version=?, broken=0, broken_reason=NULL WHERE name=?", version.number,
           version.policy);
}

void put_back(db::Connection& db, const PolicyVersion& version, const Json& report) {
    require_unchanged(db, version);
    db.run("UPDATE _tavro_policy_versions SET status='draft', test_report=? WHERE name=? AND version=?",
           json_text(report), version.policy, version.number);
}

Json activate(Store& store, const PolicyDecision& decision, const PolicyVersion& version, const std::string& actor) {
    const auto schema = read_schema(*store_reader(store));
    const auto compiled = compile_policy(store, version.principal, version.spec_json());
    if (!compiled.valid()) {
        with_writer(store, actor, [&](db::Connection& db) { spend_link(db, decision); });
        throw Error(fmt::format("the policy is no longer valid: {}", json_text(spec_errors_json(compiled.errors))));
    }

    const auto [verdict, report] = run_leak_probes(store, version, compiled.spec);
    if (verdict == LeakVerdict::leaks) {
        with_writer(store, actor, [&](db::Connection& db) {
            put_back(db, version, report);
            spend_link(db, decision);
        });
        throw Error(fmt::format("not activated: the leak probes now fail ({}). The agent must fix and test again.",
                                json_text(report.at("failures"))));
    }
    if (verdict != LeakVerdict::sound)
        throw Unfinished("not activated: the leak probes could not finish. The request still waits: approve it again");
    const Proof proof{
        .tables = schema.tables, .passed = table_digests(compiled.spec, compiled.scopes, schema), .report = report};
    with_writer(store, actor, [&](db::Connection& db) {
        put_in_force(db, version, proof, actor);
        spend_link(db, decision);
    });
    record_audit(store, actor, "policy_approve", "ok", version.label());
    recheck_active_policies(store);
    return {{"policy", version.policy}, {"version", version.number}, {"active", true}, {"approved_by", actor}};
}

}  // namespace

Json policy_request_activation(const Caller& caller, const std::string& name, std::string_view address) {
    return request_approval(caller, name, address, "activate", version_to_activate);
}

Json policy_request_retirement(const Caller& caller, const std::string& name, std::string_view address) {
    return request_approval(caller, name, address, "retire", version_to_retire);
}

Json policy_decide(const Caller& caller, const PolicyDecision& decision) {
    require_manager(caller.person);
    require_full_sight(caller);
    Store& store = caller.store;
    const auto& actor = caller.person.email;
    const auto [action, version] = waiting_request(store, decision);
    if (!decision.approve) return reject(store, decision, version, actor);
    return action == "retire" ? retire(store, decision, version, actor) : activate(store, decision, version, actor);
}

}  // namespace tavro
