/*
 * Words what a table or column that a policy does not name means for those it binds, and adds this
 * to the open review tasks. The policy check gives newcomer_reason one named subject and stores
 * the result, while review_tasks_to_draw gives it "each table" or "each column", so that tasks of
 * one policy that differ only in their newcomer get the same text.
 */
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

// The result is part of the key by which record_findings recognises an open task. With other
// wording the next finding becomes a new task, and the old one is settled once its policy's check
// has finished.
std::string newcomer_reason(std::string_view kind, std::string_view subject, std::string_view policy,
                            std::int64_t version, const Principal& principal) {
    const bool for_team = principal.kind == PolicyKind::team;
    const auto* sentence =
        kind == "table" ? (for_team ? kTableForTeam : kTableForClient) : (for_team ? kColumnForTeam : kColumnForClient);
    // fmt::runtime gives up the compile-time check of the format, so all four sentences must take
    // the same arguments in this order.
    return fmt::format(fmt::runtime(sentence), subject, policy, version, principal.name);
}

Json review_tasks_to_draw(db::Connection& db) {
    Json tasks = open_review_tasks(db);
    for (auto& task : tasks) {
        // These stay null for a task without `appeared`, which the query does not match; the
        // update below still gives it the four keys.
        Json appeared, name, open, for_all;
        const auto policy = JsonView(task).text("policy");
        for (auto& row : db.query("SELECT t.column_name, p.kind, p.principal, p.active_version FROM _tavro_tasks t "
                                  "JOIN _tavro_policies p ON p.name=t.policy WHERE t.id=? AND t.appeared IS NOT NULL",
                                  task["id"])) {
            const Newcomer newcomer{JsonView(task).text("table"), row.text(0)};
            const Principal principal{policy_kind(row.view(1)).value_or(PolicyKind::team), row.text(2)};
            appeared = newcomer.kind();
            name = newcomer.name();
            open = principal.kind == PolicyKind::client;
            // The version is the one active now, which may be newer than the one the task was
            // stored under.
            for_all = newcomer_reason(newcomer.kind(), fmt::format("each {}", newcomer.kind()), policy, row.integer(3),
                                      principal);
        }
        task.update({{"appeared", appeared}, {"name", name}, {"open", open}, {"for_all", for_all}});
    }
    return tasks;
}

}  // namespace tavro
