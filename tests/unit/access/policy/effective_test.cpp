#include "policy/caller.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/policy_space.h"

namespace tavro {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using testing::UnorderedElementsAre;

struct EffectivePolicyTest : testing::Test {
    test::PolicySpace space;
    Person ana = test::person({"read"});

    std::vector<std::string> labels(const Caller& caller) { return caller.policy().labels; }
    std::vector<std::string> labels(const Person& person) { return labels(Caller(space, person)); }
    void set(std::string_view assignment, std::string_view policy) {
        with_writer(space.store, "system", [&](db::Connection& db) {
            db.run("UPDATE _tavro_policies SET " + std::string(assignment) + " WHERE name=?", policy);
        });
    }
};

constexpr std::string_view kEmpty = R"({"tables": {}})";

TEST_F(EffectivePolicyTest, BindsTheTeamsOfThePersonAndTheFirstPolicyOfTheClient) {
    EXPECT_THAT(labels(ana), IsEmpty());
    space.join_team("Sales", "ana@example.com");
    space.policy("b", "team", "sALES", kEmpty);
    space.policy("a", "team", "Support", kEmpty);
    space.policy("y", "client", "Chat", kEmpty);
    space.policy("x", "client", "chat", kEmpty);
    EXPECT_THAT(labels(ana), ElementsAre("b@1"));
    ana.client = "chat";
    EXPECT_THAT(labels(ana), ElementsAre("b@1", "x@1"));
    set("retired=1", "x");
    set("active_version=NULL", "b");
    EXPECT_THAT(labels(ana), ElementsAre("y@1"));
}

TEST_F(EffectivePolicyTest, APreviewStandsInForVersionTeamsAndClient) {
    space.join_team("Sales", "ana@example.com");
    space.policy("sales", "team", "Sales", kEmpty);
    set("active_version=NULL", "sales");
    EXPECT_THAT(labels(ana), IsEmpty());
    EXPECT_THAT(labels(Caller(space, ana, {.policy = "sales", .version = 1})), ElementsAre("sales@1"));
    EXPECT_THAT(labels(Caller(space, ana, {.policy = "sales", .version = 2})), IsEmpty());
    EXPECT_THAT(labels(Caller(space, ana, {.policy = "sales", .version = 1, .teams = {{"Support"}}})), IsEmpty());
    set("retired=1", "sales");
    EXPECT_THAT(labels(Caller(space, ana, {.policy = "sales", .version = 1})), IsEmpty());

    space.policy("chat", "client", "chat", kEmpty);
    EXPECT_THAT(labels(Caller(space, ana, {.client = "chat"})), ElementsAre("chat@1"));
}

TEST_F(EffectivePolicyTest, OnlyAClosedStateOrAnUnreadableSpecBreaksAPolicy) {
    space.join_team("Sales", "ana@example.com");
    space.policy("sales", "team", "Sales", R"({"tables": {"people": {"columns": {"id": "allow"}}}})");
    const auto broken = [&] { return Caller(space, ana).policy().teams.at(0).broken; };
    set("broken=1, broken_reason='people: the table ''people'' no longer exists'", "sales");
    EXPECT_FALSE(broken());
    set("broken=2, broken_reason='leak probe failed after a schema change'", "sales");
    EXPECT_TRUE(broken());
    space.policy("sales", "team", "Sales", R"({"tables": 1})");
    EXPECT_TRUE(broken());
}

TEST_F(EffectivePolicyTest, UserTablesAreThoseThatExist) {
    auto reader = store_reader(space);
    const auto tables = user_tables(*reader);
    EXPECT_FALSE(tables.contains("dropped"));
    EXPECT_FALSE(tables.contains("late_orders"));
    EXPECT_THAT(tables.at("badges"), ElementsAre("id", "code"));
}

TEST(RowScopes, AreSqlOverTheTableOrAProblemOfThatTable) {
    const UserTables tables = {{"orders", {"id", "owner"}}, {"links", {"order_id", "region"}}};
    const auto spec = parse_policy_spec(PolicyKind::team, *parse_json(R"({
        "scopes": {"mine": {"key": "k", "from": "SELECT r FROM main.x WHERE team=$team"}, "bad": {"key": "k", "from": "SELECT 1;"}},
        "tables": {"orders": {"scope": "mine", "bind": "owner", "rows": "id > 1 OR id < 0", "columns": {"id": "allow"}},
                   "links": {"columns": {}}, "gone": {"columns": {}}}})"),
                                        {})
                          .spec;
    auto scopes = compile_row_scopes(spec, "R'n'D", tables);
    EXPECT_THAT(scopes.filters,
                ElementsAre(Pair("links", "1"),
                            Pair("orders",
                                 "t.\"owner\" IN (SELECT r FROM main.x WHERE team='R''n''D') AND (id > 1 OR id < 0)")));
    EXPECT_THAT(scopes.problems, ElementsAre(Pair("gone", "the table 'gone' no longer exists")));

    // Each change to the rule of `orders`, and what it gives.
    const auto via = [](std::string table, std::string match, std::string key) {
        return ScopeBinding{"id", ScopeBinding::Mapping{std::move(table), std::move(match), std::move(key)}};
    };
    const std::vector<std::tuple<std::string, ScopeBinding, std::string>> cases = {
        {"mine", via("links", "order_id", "region"),
         "EXISTS (SELECT 1 FROM main.\"links\" AS j WHERE j.\"order_id\" = t.\"id\" AND j.\"region\" IN (SELECT r FROM main.x WHERE team='a'))"},
        {"mine", via("gone", "order_id", "region"), "the mapping table 'gone' no longer exists"},
        {"mine", via("links", "order_id", "gone"), "a column of the mapping table 'links' no longer exists"},
        {"mine", ScopeBinding{"gone", std::nullopt}, "the binding column 'orders.gone' no longer exists"},
        {"bad", ScopeBinding{"id", std::nullopt}, "';' is not allowed"},
    };
    for (const auto& [scope, binding, result] : cases) {
        auto changed = spec;
        auto& rule = changed.tables["orders"];
        rule.scope = scope;
        rule.binding = binding;
        rule.rows.reset();
        scopes = compile_row_scopes(changed, "a", tables);
        EXPECT_EQ(scopes.filters.contains("orders") ? scopes.filters["orders"] : scopes.problems["orders"], result);
    }
}

}  // namespace
}  // namespace tavro
