#include "govern/newcomers.h"

#include <fmt/format.h>

#include "base/json_view.h"
#include "policy/review_tasks.h"

namespace tavro {

namespace {

// Each takes the subject, the policy, its version and its principal.
constexpr const char* kTableForTeam =
    "{} appeared after policy '{}' v{} was approved: team '{}' cannot see it (fail closed) until a policy version "
    "binds it to a scope";
constexpr const char* kTableForClient =
    "{} appeared after client policy '{}' v{} was approved: client '{}' sees it UNMASKED because the policy keeps "
    "unlisted tables (set unlisted_tables to hide, or list it)";
constexpr const char* kColumnForTeam =
    "{} appeared after policy '{}' v{}: it is hidden from team '{}' until the allow-list names it";
constexpr const char* kColumnForClient =
    "{} appeared after client policy '{}' v{}: client '{}' sees it unmasked (the policy keeps unlisted columns)";

}  // namespace

std::string newcomer_reason(std::string_view kind, std::string_view subject, std::string_view policy,
                            std::int64_t version, const Principal& principal) {
    const bool for_team = principal.kind == PolicyKind::team;
    const auto* sentence =
        kind == "table" ? (for_team ? kTableForTeam : kTableForClient) : (for_team ? kColumnForTeam : kColumnForClient);
    return fmt::format(fmt::runtime(sentence), subject, policy, version, principal.name);
}

Json review_tasks_to_draw(db::Connection& db) {
    Json tasks = open_review_tasks(db);
    for (auto& task : tasks) {
        Json name, open, for_all;
        const JsonView members = task;
        const Newcomer newcomer{members.text("table"), members.text("column")};
        for (auto& policy : db.query("SELECT kind, principal, active_version FROM _tavro_policies WHERE name=?",
                                     members.text("policy"))) {
            if (!members.has("appeared")) break;
            const Principal principal{policy_kind(policy.view(0)).value_or(PolicyKind::team), policy.text(1)};
            name = newcomer.name();
            open = principal.kind == PolicyKind::client;
            for_all = newcomer_reason(newcomer.kind(), fmt::format("each {}", newcomer.kind()), members.text("policy"),
                                      policy.integer(2), principal);
        }
        task.update({{"name", name}, {"open", open}, {"for_all", for_all}});
    }
    return tasks;
}

}  // namespace tavro
