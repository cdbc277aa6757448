#pragma once

#include "base/text.h"
#include "db/limits.h"
#include "govern/approvals.h"
#include "govern/drafts.h"
#include "govern/policy_pages.h"
#include "policy/masks.h"
#include "support/policy_space.h"

namespace tavro::test {

// What happens while policies are tried.
struct PolicyTrials {
    std::function<void()> meanwhile;  // done once, by the next trial
    std::stop_source server_stop;

    // The masks of a policy are installed at the beginning of its trial.
    StoreHooks hooks() {
        ScriptMasks scripts;
        scripts.install = [this](Store&, db::Connection& db) {
            db::stop_limited_statements(db, server_stop.get_token());
            if (const auto once = std::exchange(meanwhile, {})) once();
        };
        return {.install_functions = {}, .script_masks = std::make_shared<ScriptMasks>(std::move(scripts))};
    }
};

// Policies on their whole road: an agent proposes, tests and asks, a person decides.
struct GovernedSpace : PolicyTrials, PolicySpace {
    GovernedSpace() : PolicySpace(PolicyTrials::hooks()) {}
    explicit GovernedSpace(StoreHooks hooks) : PolicySpace(std::move(hooks)) {}
    // In no team, so that they see whatever a policy reads.
    const Person governor = {.email = "governor@example.com", .client = "unknown", .rights = {"govern"}};

    Json propose(const std::string& name, const std::string& principal, std::string_view spec,
                 const std::string& text = "What its members may read of the tables") {
        const bool team = upper(principal.substr(0, 1)) == principal.substr(0, 1);
        return policy_propose({store, governor},
                              {name, team ? "team" : "client", principal, text, parse_json(spec).value()});
    }
    // Gives "" or the first failure.
    std::string test(const std::string& name) {
        const auto answer = policy_test({store, governor}, name);
        if (answer["passed"] == true) return {};
        return json_text(answer.contains("errors") ? answer["errors"] : answer["report"]["failures"]);
    }

    // What the link of a request lets a person decide.
    static PolicyDecision link(const Json& request) {
        const auto address = request.at("approval_link").get<std::string>();
        return {.policy = request.at("policy"),
                .version = request.at("version"),
                .token = address.substr(address.rfind('/') + 1),
                .approve = true};
    }
    PolicyDecision ask_activation(const std::string& name) {
        return link(policy_request_activation({store, governor}, name, "http://here"));
    }
    PolicyDecision ask_retirement(const std::string& name) {
        return link(policy_request_retirement({store, governor}, name, "http://here"));
    }
    // All of it. Fails when a step does.
    void activate(const std::string& name, const std::string& principal, std::string_view spec) {
        propose(name, principal, spec);
        if (auto failure = test(name); !failure.empty()) throw Error(failure);
        policy_decide(Caller::administrator(store, "boss@example.com"), ask_activation(name));
    }

    // "1 superseded, 2 active": the versions of the policy.
    std::string versions(const std::string& name) {
        std::vector<std::string> versions;
        auto db = store_reader(store);
        for (auto& row :
             db->query("SELECT version||' '||status FROM _tavro_policy_versions WHERE name=? ORDER BY version", name))
            versions.push_back(row.text(0));
        return join(versions, ", ");
    }
};

}  // namespace tavro::test
