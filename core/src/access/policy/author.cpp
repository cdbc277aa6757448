#include "policy/author.h"

#include <fmt/format.h>

#include <algorithm>

#include "policy/predicate.h"

namespace tavro {

namespace {

bool some_rule_asks_who_reads(const EffectivePolicy& policy) {
    return std::ranges::any_of(policy.teams, [](const AppliedPolicy& team) {
        return std::ranges::any_of(team.scopes.filters,
                                   [](const auto& filter) { return asks_who_reads(filter.second); });
    });
}

// The policies of one kind that bind the caller, each with its version.
std::vector<std::string> policies_of(const Caller& caller, PolicyKind kind) {
    auto policies = caller.policies();
    std::erase_if(policies, [&](const BindingPolicy& policy) { return policy.kind != kind; });
    return policy_labels(policies);
}

// Whether the policies show the first caller nothing that they keep from the second. Who has a team's policy sees what
// it grants and who has none sees everything, while the policy of an agent client only takes away.
bool sees_no_more(const Caller& first, const Caller& second) {
    const auto teams = policies_of(second, PolicyKind::team), client = policies_of(second, PolicyKind::client);
    if (!client.empty() && client != policies_of(first, PolicyKind::client)) return false;
    if (teams.empty()) return true;
    return teams == policies_of(first, PolicyKind::team) &&
           (first.person.email == second.person.email || !some_rule_asks_who_reads(first.policy()));
}

}  // namespace

Caller as_caller(Store& store, const Author& author) {
    if (author.email == kImporter) return Caller::unbound(store, {.email = author.email, .rights = {"read"}});
    Person person = stored_person(store, author.email);
    person.client = author.client;
    return {store, std::move(person)};
}

// Whatever runs kept code reads through this caller. (BorrowedSight.ConnectorCodeReadsNoMoreThanItsAuthorMay)
Caller reader_for_code(const Author& author, const Caller& runner) {
    require_right(runner.person, "read");
    const auto writer = as_caller(runner.store, author);
    const auto name = author.email.empty() ? std::string_view("somebody unknown") : author.email;
    if (!writer.person.may("read")) {
        throw Error(
            fmt::format("{}, who wrote this code, has no right to read: somebody who has it saves the stream with "
                        "`connector_stream_set`, and answers for its code from then on",
                        name));
    }
    if (sees_no_more(runner, writer)) return runner.also_hiding(writer.person.hidden);
    if (sees_no_more(writer, runner)) return writer.also_hiding(runner.person.hidden);
    throw Error(
        fmt::format("another access policy applies to {}, who wrote this code, than to you: somebody to whom "
                    "none applies runs it, or saves the stream with `connector_stream_set`",
                    name));
}

Caller reader_for_code(std::span<const Author> authors, const Caller& runner) {
    if (authors.empty()) return reader_for_code(Author(), runner);
    const auto reader = reader_for_code(authors.front(), runner);
    return authors.size() == 1 ? reader : reader_for_code(authors.subspan(1), reader);
}

}  // namespace tavro
