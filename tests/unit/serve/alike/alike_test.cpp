#include <fmt/format.h>
#include <gmock/gmock.h>

#include "base/env.h"
#include "base/text.h"
#include "drawn_calls.h"

// Two workspaces differ only in what a caller may not see. Whatever the caller does while the owner goes on working,
// the same calls must be answered alike in both, and change nothing of what is hidden. By hand, this plays 200 rounds
// from the seed 1000 on, and prints for each round that fails the calls which show the difference. A third word limits
// the caller to the tools and routes whose names hold it:
//
//   TAVRO_ALIKE="1000 200" build/unit_tests --gtest_filter='Alike*'
namespace tavro::test {
namespace {

// Between the answers to a call, or between what is out of the caller's reach before it and after it.
struct Difference {
    std::size_t call;  // the last one
    std::string first, second;
};

std::string told(const Call& call) { return fmt::format("  {} {}\n", call.target, json_text(call.arguments)); }

class Alike : public testing::TestWithParam<Bound> {
  protected:
    const Peer public_provider_{Reply::json({{{"id", "1"}, {"name", "Rain"}}, {{"id", "2"}, {"name", "Sun"}}})};
    const FilledWorkspace first_{GetParam(), false, public_provider_}, second_{GetParam(), true, public_provider_};

    std::optional<Difference> compare(const std::vector<Call>& calls) const {
        WorkspaceCopy first(first_), second(second_);
        auto before = first.out_of_reach() + second.out_of_reach();
        for (std::size_t i = 0; i < calls.size(); ++i) {
            auto one = first.answer(calls[i]), other = second.answer(calls[i]);
            auto after = first.out_of_reach() + second.out_of_reach();
            if (calls[i].target == kByOwner) {
                // The caller may have dropped what the owner wants to change.
                EXPECT_TRUE(one.empty() || WorkspaceCopy(first_).answer(calls[i]).empty()) << one << told(calls[i]);
                before = std::move(after);
                continue;
            }
            if (one != other) return Difference{i, std::move(one), std::move(other)};
            if (before != after) return Difference{i, std::move(before), std::move(after)};
        }
        return std::nullopt;
    }

    // Leaves out every call without which the last one still shows a difference.
    std::vector<Call> shortest(std::vector<Call> calls) const {
        for (auto size = calls.size(); size > 0; size /= 2) {
            for (std::size_t start = 0; start + 1 < calls.size();) {
                auto fewer = calls;
                const auto end = std::min(start + size, calls.size() - 1);
                fewer.erase(fewer.begin() + start, fewer.begin() + end);
                const auto difference = compare(fewer);
                if (difference && difference->call == fewer.size() - 1) {
                    calls = std::move(fewer);
                } else {
                    start += size;
                }
            }
        }
        return calls;
    }
};

std::string around_difference(const std::string& text, const std::string& other) {
    const auto start = std::ranges::mismatch(text, other).in1 - text.begin();
    return text.substr(std::max<std::ptrdiff_t>(start - 200, 0), 500);
}

TEST_P(Alike, WhatIsHiddenChangesNoAnswer) {
    const auto given = split(env("TAVRO_ALIKE").value_or("1 1"), ' ');
    const auto seed = parse_integer(given.at(0)).value(), rounds = parse_integer(given.at(1)).value();
    for (auto round = seed; round < seed + rounds; ++round) {
        auto calls = draw_calls(round);
        // A policy for an agent program does not bind the person in the console.
        if (GetParam() == Bound::by_client_policy)
            std::erase_if(calls, [](const Call& call) { return call.target.find(' ') != std::string::npos; });
        if (given.size() > 2)
            std::erase_if(calls, [&](const Call& call) {
                return call.target != kByOwner && call.target.find(given[2]) == std::string::npos;
            });
        const auto found = compare(calls);
        if (!found) continue;
        calls.resize(found->call + 1);
        ADD_FAILURE() << "seed " << round << ", call " << calls.size() << ":\n"
                      << told(calls.back()) << around_difference(found->first, found->second) << "\n--- or ---\n"
                      << around_difference(found->second, found->first);
        // What came by chance has no shortest calls, and the search for them would take minutes.
        const auto again = compare(calls);
        if (!again || again->call != found->call) continue;
        std::string needed;
        for (const auto& call : shortest(std::move(calls))) needed += told(call);
        ADD_FAILURE() << "seed " << round << " needs these calls for it:\n" << needed;
    }
}

std::string name_of(const testing::TestParamInfo<Bound>& info) {
    switch (info.param) {
        case Bound::by_hidden_entries:
            return "ForAPersonWithHiddenEntries";
        case Bound::by_team_policy:
            return "ForAMemberOfATeam";
        case Bound::by_client_policy:
            return "ForAnAgentProgram";
    }
    return "";
}

INSTANTIATE_TEST_SUITE_P(, Alike,
                         testing::Values(Bound::by_hidden_entries, Bound::by_team_policy, Bound::by_client_policy),
                         name_of);

}  // namespace
}  // namespace tavro::test
