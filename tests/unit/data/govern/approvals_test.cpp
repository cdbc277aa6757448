#include "govern/approvals.h"

#include <gmock/gmock.h>

#include "govern/effect.h"
#include "guard/read.h"
#include "support/governed_space.h"

namespace tavro {
namespace {

using test::error_of;
using testing::HasSubstr;

constexpr std::string_view kIds = R"({"tables": {"people": {"columns": {"id": "allow"}}}})";
constexpr std::string_view kNames = R"({"tables": {"people": {"columns": {"name": "allow"}}}})";
const std::string kSpent = "no request is waiting for this policy";
const std::string kWrongLink = "the request that waits for this policy has another link: ask the agent for it";

struct Approvals : testing::Test {
    test::GovernedSpace space;
    const Person ana = test::person({"read"});

    Approvals() { space.join_team("Sales", ana.email); }

    std::string decide(const PolicyDecision& decision) {
        return error_of([&] { policy_decide(Caller::administrator(space, "boss@example.com"), decision); });
    }
    PolicyDecision ask(const std::string& spec = std::string(kIds)) {
        space.propose("sales", "Sales", spec);
        EXPECT_EQ(space.test("sales"), "");
        return space.ask_activation("sales");
    }
    // The columns of people that Ana reads.
    std::string reads() {
        return json_text(sql_guard_read({space, ana}, "SELECT * FROM people", Json::array(), 1)["columns"]);
    }
};

TEST_F(Approvals, NeedATestOfExactlyThisVersion) {
    EXPECT_EQ(error_of([&] { space.ask_activation("sales"); }), "policy 'sales' unknown. `policy_list` shows them.");
    space.propose("sales", "Sales", kIds);
    EXPECT_EQ(error_of([&] { space.ask_activation("sales"); }),
              "version 1 of 'sales' is 'draft': `policy_test` must pass on this exact version first");
    EXPECT_EQ(error_of([&] { space.ask_retirement("sales"); }), "'sales' has no active version to retire");
    space.test("sales");
    with_writer(space, "system", [](db::Connection& db) { db.run("UPDATE _tavro_policy_versions SET text='other'"); });
    EXPECT_EQ(error_of([&] { space.ask_activation("sales"); }), "the policy changed since its test: test it again");
}

TEST_F(Approvals, ALostLinkIsReplacedAfterAnotherTest) {
    const auto lost = ask();
    EXPECT_THAT(error_of([&] { space.ask_activation("sales"); }), testing::HasSubstr("run `policy_test` again"));
    space.test("sales");
    const auto link = space.ask_activation("sales");
    EXPECT_EQ(decide(lost), kWrongLink);
    EXPECT_EQ(decide(link), "");
}

TEST_F(Approvals, WorkOnceAndOnlyWithTheirOwnLink) {
    const auto link = ask();
    auto wrong = link;
    wrong.version = 2;
    EXPECT_EQ(decide(wrong), kWrongLink);
    wrong = link;
    wrong.token.back() = wrong.token.back() == '0' ? '1' : '0';
    EXPECT_EQ(decide(wrong), kWrongLink);
    wrong.policy = "other";
    EXPECT_EQ(decide(wrong), "policy 'other' unknown");
    EXPECT_EQ(reads(), R"(["id","name","email","region","salary"])");
    EXPECT_EQ(decide(link), "");
    EXPECT_EQ(reads(), R"(["id"])");
    EXPECT_EQ(decide(link), kSpent);
}

TEST_F(Approvals, ReplaceTheActiveVersion) {
    EXPECT_EQ(decide(ask()), "");
    auto refused = ask(std::string(kNames));
    refused.approve = false;
    EXPECT_EQ(decide(refused), "");
    EXPECT_EQ(space.versions("sales"), "1 active, 2 draft");
    EXPECT_EQ(reads(), R"(["id"])");
    EXPECT_EQ(decide(ask(std::string(kNames))), "");
    EXPECT_EQ(space.versions("sales"), "1 superseded, 2 active");
    EXPECT_EQ(reads(), R"(["name"])");

    refused = space.ask_retirement("sales");
    refused.approve = false;
    EXPECT_EQ(decide(refused), "");
    EXPECT_EQ(space.versions("sales"), "1 superseded, 2 active");
    EXPECT_EQ(decide(space.ask_retirement("sales")), "");
    EXPECT_EQ(space.versions("sales"), "1 superseded, 2 retired");
    EXPECT_EQ(error_of([&] { space.propose("sales", "Sales", kIds); }),
              "the policy 'sales' is retired: use another name");
}

TEST_F(Approvals, AreVoidWhenTheDraftChanges) {
    auto link = ask();
    space.propose("sales", "Sales", kNames);
    EXPECT_EQ(decide(link), kSpent);
    // A second request replaces the first.
    link = ask();
    space.test("sales");
    const auto second = space.ask_activation("sales");
    EXPECT_EQ(decide(link), kWrongLink);
    EXPECT_EQ(decide(second), "");
}

// What is approved was compiled and probed at that moment, and the old version stays until then.
TEST_F(Approvals, TestAgainBeforeTheyChangeAnything) {
    EXPECT_EQ(decide(ask()), "");
    constexpr auto kScoped = R"({"scopes": {"codes": {"key": "code", "from": "SELECT k FROM main.keys"}},
        "tables": {"badges": {"scope": "codes", "bind": "code", "columns": {"code": "allow"}}}})";
    const auto run = [&](const char* sql) { with_writer(space, "system", [&](db::Connection& db) { db.batch(sql); }); };
    run("CREATE TABLE keys(k TEXT); INSERT INTO _tavro_tables(name,kind) VALUES('keys','table')");
    run("UPDATE badges SET code='1'; INSERT INTO keys VALUES('1')");
    auto link = ask(kScoped);
    run("DROP TABLE keys; CREATE TABLE keys(k INTEGER); INSERT INTO keys VALUES(1)");
    EXPECT_THAT(decide(link),
                HasSubstr("not activated: the leak probes now fail ([{\"check\":\"badges: every visible"));
    EXPECT_EQ(space.versions("sales"), "1 active, 2 draft");
    EXPECT_EQ(decide(link), kSpent);

    run("DROP TABLE keys; CREATE TABLE keys(k TEXT); INSERT INTO keys VALUES('1')");
    link = ask(kScoped);
    const auto problem = [&] { return policy_show(Caller::administrator(space), "sales", 2)["broken_reason"]; };
    EXPECT_EQ(problem(), nullptr);
    run("DROP TABLE keys");
    EXPECT_THAT(problem().get<std::string>(), HasSubstr("badges: the generated view is not valid"));
    EXPECT_THAT(decide(link), HasSubstr("the policy is no longer valid: [{\"path\":\"$.tables.badges\""));
    EXPECT_EQ(space.versions("sales"), "1 active, 2 pending");
    EXPECT_EQ(error_of([&] { space.ask_activation("sales"); }),
              "version 2 of 'sales' is 'pending': `policy_test` must pass on this exact version first");
    EXPECT_EQ(reads(), R"(["id"])");
}

// Whatever an agent proposes, only what the person saw comes into force.
TEST_F(Approvals, NeverActivateATextThatNobodyApproved) {
    space.activate("sales", "Sales", kIds);
    space.propose("sales", "Sales", kNames);
    EXPECT_EQ(space.test("sales"), "");
    const auto link = space.ask_activation("sales");
    space.meanwhile = [&] {
        space.propose("sales", "Sales", R"({"tables": {"salaries": {"columns": {"amount": "allow"}}}})");
    };
    EXPECT_EQ(decide(link), "the policy changed since its test: test it again");
    EXPECT_EQ(space.versions("sales"), "1 active, 2 draft");
}

TEST_F(Approvals, TellWhatAnAgentClientNoLongerGets) {
    const PolicyVersion version{.principal = {PolicyKind::client, "claude"}, .spec = R"({"tables":{"orders":"hide",
        "people":{"columns":{"salary":"hide","email":{"mask":"email_prefix","args":[2]},
        "id":{"mask":"bucket","args":[5000]}}}}})"};
    const auto effect = policy_effect(space, *store_reader(space), version);
    EXPECT_EQ(effect["people"], nullptr);
    EXPECT_EQ(json_text(effect["hidden_tables"]), R"(["orders"])");
    EXPECT_EQ(json_text(effect["kept_tables"]), R"(["badges","owners","salaries"])");
    EXPECT_EQ(json_text(effect["tables"][0]["masked"]),
              R"([{"column":"id","mask":"bucket","example":"12340","shown":"10000"},)"
              R"({"column":"email","mask":"email_prefix","example":"maria.keller@example.com","shown":"ma@…"}])");
    EXPECT_EQ(json_text(effect["tables"][0]["hidden"]), R"(["salary"])");
}

TEST_F(Approvals, CountOnlyOneOfTwoDecisions) {
    space.propose("sales", "Sales", kIds);
    space.test("sales");
    const auto link = space.ask_activation("sales");
    auto refusal = link;
    refusal.approve = false;
    space.meanwhile = [&] { EXPECT_EQ(decide(refusal), ""); };
    EXPECT_EQ(decide(link), kSpent);
    EXPECT_EQ(space.versions("sales"), "1 draft");
}

TEST_F(Approvals, WaitOnAfterAnInterruptedTrial) {
    space.execute(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n LIMIT 5000) "
        "INSERT INTO badges(code) SELECT 'more '||i FROM n");
    space.propose("chat", "chat", R"({"tables": {"salaries": "hide"}})");
    space.test("chat");
    const auto link = space.ask_activation("chat");
    space.meanwhile = [&] { space.server_stop.request_stop(); };
    EXPECT_THAT(decide(link), HasSubstr("The request still waits"));
    EXPECT_EQ(space.versions("chat"), "1 pending");
    space.server_stop = {};
    space.store.retire_readers();
    space.meanwhile = [&] { space.execute("DROP TABLE people"); };
    EXPECT_EQ(decide(link), "") << "a table that goes during its trial is no leak";
}

TEST_F(Approvals, ShowAPersonWhatChanges) {
    EXPECT_EQ(decide(ask()), "");
    const auto link = ask(std::string(kNames));
    const auto page = policy_show(Caller::administrator(space), "sales", std::nullopt);
    EXPECT_EQ(json_text(page["diff_with_active"]),
              R"j({"against_version":1,"text_changed":false,"removed_lines":["        \"id\": \"allow\""],)j"
              R"j("added_lines":["        \"name\": \"allow\""]})j");
    EXPECT_EQ(json_text(page["changes"]), R"([{"what":"people.id","before":"open","after":"hidden"},)"
                                          R"({"what":"people.name","before":"hidden","after":"open"}])");
    EXPECT_EQ(
        json_text(page["effect"]),
        R"({"people":["ana@example.com"],"bound_alone":["ana@example.com"],"tables":[{"table":"people","rows":null,"open":["name"],"masked":[],)"
        R"("hidden":["id","email","region","salary"]}],"hidden_tables":["badges","orders","owners","salaries"],)"
        R"("kept_tables":[]})");
    EXPECT_EQ(page["test_report"]["passed"], true);
    EXPECT_EQ(page["awaiting_version"], 2);
    EXPECT_EQ(policy_show(Caller::administrator(space), "sales", 1)["diff_with_active"], nullptr);
    EXPECT_EQ(error_of([&] { policy_show(Caller::administrator(space), "sales", 9); }),
              "policy 'sales' has no version 9");
    const auto pending = policy_overview(Caller::administrator(space))["pending"];
    ASSERT_EQ(pending.size(), 1u);
    EXPECT_EQ(pending[0]["action"], "activate");
    EXPECT_EQ(policy_list({space, space.governor})["policies"][0]["active_version"], 1);
}

}  // namespace
}  // namespace tavro
