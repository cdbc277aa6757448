/*
 * Takes teams through saving, previewing, linking and deleting, and checks the answers as exact
 * JSON or by the message of the refusal. The tests on the plain space cover the lists themselves:
 * how addresses and names are read, what the audit records, and who may change a linked team.
 * Those on a governed space put policies in force and check what team_set and team_preview tell
 * about the people who join or leave. The last two guard the tie between a team and its policy,
 * from both ends.
 */
#include "govern/teams.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <functional>

#include "base/text.h"
#include "support/governed_space.h"

namespace tavro {
namespace {

using test::error_of;
using testing::HasSubstr;

struct Teams : testing::Test {
    test::Space space;
    const Person governor = test::person({"govern"});
    // Built from the two members above, so it has to be declared after them.
    const Caller admin = Caller::unbound(space, governor);

    std::string members(const std::string& team) {
        const auto list = team_list({space, governor});
        for (const auto& entry : list["teams"])
            if (entry["team"] == team) return json_text(entry["members"]);
        // Differs from "[]", so a test can tell a missing team from an empty one.
        return "no team";
    }
};

TEST_F(Teams, ReplaceTheirMembersWhole) {
    // Each entry may hold several addresses, split at commas and semicolons. They are trimmed, put
    // in lower case, freed of empty parts and duplicates, and sorted: four spellings and a gap
    // become two members.
    EXPECT_EQ(json_text(team_set(admin, {"Field Sales", "", {" Bo@X.org ", "bo@x.org; ana@x.org,,bo@x.org"}})),
              R"({"team":"Field Sales","members":["ana@x.org","bo@x.org"]})");
    team_set(admin, {"Field Sales", "on the road", {"cleo@x.org"}});
    EXPECT_EQ(members("Field Sales"), R"(["cleo@x.org"])");
    EXPECT_EQ(team_delete(admin, "Field Sales")["removed"], 1);
    // Deleting a team that is not there is no error, it removes 0.
    EXPECT_EQ(team_delete(admin, "Field Sales")["removed"], 0);
    EXPECT_EQ(store_reader(space.store)->count("SELECT count(*) FROM _tavro_team_members"), 0);
    EXPECT_NE(error_of([&] { team_list({space, test::person({"read"}, {"salaries"})}); }), "");
}

TEST_F(Teams, RecordEachPersonWhoJoinsOrLeaves) {
    std::vector<std::string> people;
    // The 60 addresses have 24 characters each, 1440 together, so that a summary cut to a short
    // length would lose some of them.
    for (int i = 100; i < 160; ++i) people.push_back(fmt::format("somebody.{}@example.org", i));
    const std::string name(60, 'T');
    team_set(admin, {name, "", people});
    // Replaces all 60 by one other person, so a single save records both a joining and 60
    // leavings.
    team_set(admin, {name, "", {"ana@x.org"}});
    team_delete(admin, name);
    const auto recorded = [&](const std::string& text) {
        // instr looks for the plain text, with no wildcards as LIKE has them.
        return store_reader(space.store)->count("SELECT count(*) FROM _tavro_audit WHERE instr(summary, ?)", text);
    };
    for (const auto& email : people) EXPECT_EQ(recorded(email), 2) << email;
    EXPECT_EQ(recorded("joined: ana@x.org, left: " + people[0]), 1);
    EXPECT_EQ(store_reader(space.store)->count("SELECT count(*) FROM _tavro_audit WHERE tool='team_delete'"), 1);
}

TEST(TeamsUnderPolicies, TellWhatWhoeverLeavesSeesFromNowOn) {
    test::GovernedSpace space;
    const Caller admin = Caller::unbound(space, test::person({"govern"}));
    const auto saved = [&](std::vector<std::string> members) {
        // 'see_now' is absent when there is nothing to tell, and then this gives "null".
        return json_text(team_set(admin, {"Sales", "", std::move(members)}).value("see_now", Json()));
    };
    saved({"ana@x.org", "bo@x.org"});
    space.activate("sales", "Sales", R"({"tables": {"badges": {"columns": {"id": "allow"}}}})");
    // Ana stays and is not mentioned. Bo leaves the one team that a policy binds, so his own
    // rights apply again.
    EXPECT_EQ(saved({"ana@x.org", "cy@x.org"}),
              R"({"bo@x.org":"everything that their rights allow: no policy binds them",)"
              R"("cy@x.org":"what these policies show: sales@1"})");
    // Saving the same list once more moves nobody, so nothing is told.
    EXPECT_EQ(saved({"ana@x.org", "cy@x.org"}), "null");
}

TEST(TeamsUnderPolicies, TellBeforeTheyAreSavedWhatThatOpensAndCloses) {
    test::GovernedSpace space;
    const auto admin = Caller::administrator(space);
    const auto preview = [&](const std::string& team, const ListChanges& members) {
        return json_text(team_preview(admin, team, members, {"read"})["sights"]);
    };
    team_set(admin, {"Sales", "", {"ana@x.org"}});
    EXPECT_EQ(preview("Sales", {{"bo@x.org", true}}), "[]") << "no policy binds the team";
    space.activate("sales", "Sales", R"({"tables": {"badges": {"columns": {"id": "allow"}}}})");
    space.activate("support", "Support", R"({"tables": {"people": {"columns": {"id": "allow"}}}})");
    // Cy's own rights already hide people, which is what sets cy apart from bo in the next answer.
    person_set(space, "cy@x.org", std::vector<std::string>{"read"}, std::vector<std::string>{"people"});

    // Ana is a member already and is left out. Bo and cy lose different tables, so they get one
    // sight each: people closes for bo, while cy did not see it before.
    EXPECT_EQ(preview("Sales", {{"ana@x.org", true}, {"bo@x.org", true}, {"cy@x.org", true}}),
              R"([{"people":["bo@x.org"],"opens":[],"closes":["orders","owners","people","salaries"],"changes":[)"
              R"({"table":"badges","rows":null,"columns":[{"names":["code"],"before":"full","after":""}]}],)"
              R"("sees":["badges"]},)"
              R"({"people":["cy@x.org"],"opens":[],"closes":["orders","owners","salaries"],"changes":[)"
              R"({"table":"badges","rows":null,"columns":[{"names":["code"],"before":"full","after":""}]}],)"
              R"("sees":["badges"]}])");
    // The address is trimmed and put in lower case as in team_set. A second team adds to what the
    // first one shows: people opens and badges stays.
    EXPECT_EQ(preview("Support", {{" Ana@x.org", true}}),
              R"([{"people":["ana@x.org"],"opens":["people"],"closes":[],"changes":[],"sees":["badges","people"]}])");
    // None of the previews has saved anything.
    EXPECT_EQ(json_text(team_list(admin)["teams"][0]["members"]), R"(["ana@x.org"])");
}

TEST(TeamsUnderPolicies, TellWhoJoinsWithoutTheRightToRead) {
    test::GovernedSpace space;
    const auto admin = Caller::administrator(space);
    team_set(admin, {"Sales", "", {"former@x.org"}});
    space.activate("sales", "Sales", R"({"tables": {"badges": {"columns": {"id": "allow"}}}})");
    for (const auto* email : {"former@x.org", "writer@x.org"})
        person_set(space, email, std::vector<std::string>{"write"}, {});
    // One person of each sort: a member without the right to read who leaves, somebody with no
    // stored rights, and somebody stored with the right to write alone.
    const ListChanges moves = {{"former@x.org", false}, {"new@x.org", true}, {"writer@x.org", true}};
    EXPECT_EQ(json_text(team_preview(admin, "Sales", moves, {})),
              R"({"leaving":["former@x.org"],"unread":["new@x.org","writer@x.org"],"sights":[]})");
    const auto where_newcomers_read = team_preview(admin, "Sales", moves, {"read"});
    EXPECT_EQ(json_text(where_newcomers_read["unread"]), R"(["writer@x.org"])");
    EXPECT_EQ(json_text(where_newcomers_read["sights"][0]["people"]), R"(["new@x.org"])");
}

TEST(TeamsUnderPolicies, TellWhichRowsAndColumnsChangeInATableThatStays) {
    test::GovernedSpace space;
    const auto admin = Caller::administrator(space);
    // Of the four orders this shows the two of person 3, and an e-mail address in masked form.
    constexpr auto kOneCustomer = R"({"tables": {"orders": {"rows": "person_id = 3", "columns": {"id": "allow"}},
        "people": {"columns": {"id": "allow", "email": {"mask": "email_prefix", "args": [2]}}}}})";
    constexpr auto kAll = R"({"tables": {"orders": {"columns": {"id": "allow", "note": "allow"}},
        "people": {"columns": {"id": "allow", "email": "allow"}}}})";
    // The raw string needs the delimiter j, because the text itself contains a bracket followed by
    // a quotation mark, which would end it.
    constexpr auto kOwn = R"j({"tables": {"people": {"columns": {"id": "allow"}},
        "orders": {"rows": "person_id IN (SELECT id FROM main.people WHERE email=$person.email)",
                   "columns": {"id": "allow"}}}})j";
    // All four teams exist, empty, before the policies that bind them are activated.
    for (const auto* team : {"Sales", "Twins", "Finance", "Owners"}) team_set(admin, {team, "", {}});
    team_set(admin, {"Sales", "", {"ada@example.com", "bo@example.com"}});
    space.activate("one", "Sales", kOneCustomer);
    space.activate("same", "Twins", kOneCustomer);
    space.activate("all", "Finance", kAll);
    space.activate("own", "Owners", kOwn);

    const auto changes = [&](const std::string& team, const ListChanges& members) {
        const auto sights = team_preview(admin, team, members, {"read"})["sights"];
        // An empty list of sights means that nobody would see anything else.
        return sights.empty() ? "the same" : json_text(sights[0]["changes"]);
    };
    // Ada has the view of Sales and gains that of Finance: the orders grow from 2 to all 4, the
    // note appears, and an allowed address wins over the masked one.
    EXPECT_EQ(changes("Finance", {{"ada@example.com", true}}),
              R"([{"table":"orders","rows":{"grow":true,"every":true,"before":2,"after":4},)"
              R"("columns":[{"names":["note"],"before":"","after":"full"}]},)"
              R"({"table":"people","rows":null,"columns":[{"names":["email"],"before":"masked","after":"full"}]}])");
    // The second policy shows what the first one shows, so joining changes nothing.
    EXPECT_EQ(changes("Twins", {{"ada@example.com", true}}), "the same");
    // Cleo is in no team and reads all 4 orders. Joining binds her and leaves 2; 'every' then
    // speaks of the time before.
    EXPECT_THAT(changes("Twins", {{"cleo@example.com", true}}),
                HasSubstr(R"("rows":{"grow":false,"every":true,"before":4,"after":2})"));
    // Each of them has rows of their own, of which one number cannot tell.
    EXPECT_THAT(changes("Owners", {{"ada@example.com", true}}),
                HasSubstr(R"("rows":{"grow":true,"every":false,"before":2,"after":3})"));
    // The direction still holds for both of them, so 'grow' stays while the two counts give way to
    // null.
    EXPECT_THAT(changes("Owners", {{"ada@example.com", true}, {"bo@example.com", true}}),
                HasSubstr(R"("rows":{"grow":true,"every":false,"before":null,"after":null})"));
    // After an upgrade, nobody reads a table until its policies are checked.
    space.execute("UPDATE _tavro_policy_versions SET checking=1, passed=NULL");
    // The counts are null while the table cannot be read, but the change of the columns is still
    // told.
    EXPECT_THAT(changes("Finance", {{"ada@example.com", true}}),
                HasSubstr(R"("before":null,"after":null},"columns":[{"names":["note"])"));
}

TEST_F(Teams, NameTheirPolicyBeforeAPersonHasApprovedIt) {
    team_set(admin, {"Sales", "", {"ana@x.org"}});
    const auto policy = [&] { return team_list(admin)["teams"].at(0)["policy"]; };
    EXPECT_EQ(policy(), nullptr);
    // A policy without any version, written directly. Its principal is in lower case and the team
    // is not, so the two are matched without regard to case.
    space.execute("INSERT INTO _tavro_policies(name,kind,principal) VALUES('seen','team','sales')");
    EXPECT_EQ(policy(), "seen");
}

TEST_F(Teams, RefuseMembersWhoCannotCall) {
    for (const auto* address : {"nobody", "@x.org", "bo@", "bo@x@y", "ana@x.org;cleo", "<bo@x.org>", "\"bo@x.org\"",
                                "mailto:bo@x.org", "bo@x.org.", "bo@x.org\u200b"})
        EXPECT_THAT(error_of([&] { team_set(admin, {"Sales", "", {address}}); }), HasSubstr("is no e-mail address"));
    // A refused list does not leave an empty team behind.
    EXPECT_EQ(members("Sales"), "no team");
}

TEST_F(Teams, RefuseNamesThatPoliciesCannotTellApart) {
    // "Sales " is refused and not trimmed, unlike an address. The last name has 61 characters, one
    // more than the limit.
    for (const auto* name :
         {"", "a/b", "a\u200bb", "Sales ", "1234567890123456789012345678901234567890123456789012345678901"})
        EXPECT_EQ(error_of([&] {
                      team_set(admin, {name, "", {}});
                  }),
                  "a team name is letters, digits, space, - _ . (60 characters at most)")
            << name;
    team_set(admin, {"Vertrieb Süd", "", {"ana@x.org"}});
    // Names that differ only in case count as one, also beyond ASCII: ü and Ü are the same letter
    // here. SQLite's own NOCASE would not fold them.
    EXPECT_NE(error_of([&] { team_set(admin, {"vertrieb süd", "", {}}); }), "");
    EXPECT_NE(error_of([&] { team_set_linked(space, {"VERTRIEB SÜD", "", {}}, TeamLink{"google", "g1"}); }), "");
    EXPECT_EQ(teams_with_sources(space)["teams"].size(), 1u);
}

TEST_F(Teams, FollowTheGroupTheyAreLinkedTo) {
    const std::string refusal =
        "team 'Sales' is linked to Google group sales@x.org: change the group in Google, or unlink the team";
    // From here on the group decides who is a member, so the two changes by hand below must fail
    // and leave the list as it is.
    team_set_linked(space, {"Sales", "", {"ana@x.org"}}, TeamLink{"google", "sales@x.org"});
    EXPECT_EQ(error_of([&] { team_set(admin, {"Sales", "", {}}); }), refusal);
    EXPECT_EQ(error_of([&] { team_delete(admin, "Sales"); }), refusal);
    EXPECT_EQ(members("Sales"), R"(["ana@x.org"])");
    // Saving without a link takes the link away, and team_set works again.
    team_set_linked(space, {"Sales", "", {"bo@x.org"}}, std::nullopt);
    team_set(admin, {"Sales", "", {}});
    EXPECT_EQ(json_text(teams_with_sources(space)), R"({"teams":[{"name":"Sales","source":null,"source_ref":null}]})");
    team_set_linked(space, {"Sales", "", {}}, TeamLink{"google", ""});
    // The way for linked teams may delete what team_delete refuses.
    EXPECT_EQ(team_delete_linked(space, "Sales")["removed"], 1);
}

TEST(TeamsUnderAPolicy, AreChangedOnlyByThoseWhoSeeEverything) {
    test::PolicySpace space;
    space.join_team("Sales", "ana@example.com");
    space.policy("sales", "team", "Sales", R"({"tables": {"badges": {"columns": {"id": "allow"}}}})");
    // A policy that has no version yet. It shows nothing, but its team is already guarded like one
    // with a policy in force.
    space.execute("INSERT INTO _tavro_policies(name,kind,principal) VALUES('draft','team','support')");
    // Ana has full rights but is bound by the policy of Sales. Bo is in no team, but salaries is
    // hidden from him. So something is kept from each of them, in two different ways.
    const Person ana = test::full_person(),
                 bo = {.email = "bo@example.com", .hidden = {"salaries"}, .rights = ana.rights};
    // Ana would leave the first team, and join the second.
    for (const auto& person : {ana, bo}) {
        // This caller is subject to the policies, unlike one from Caller::unbound.
        const Caller caller(space, person);
        for (const auto& [team, joins] : {std::pair("Sales", false), {"Support", true}}) {
            const Team whole = {team, "", {"ana@example.com"}};
            const ListChanges change = {{"ana@example.com", joins}};
            // Four ways to the same end. Each one has to refuse by itself, or it would serve as a
            // detour round the others.
            const std::pair<const char*, std::function<void()>> ways[] = {
                {"team_set", [&] { team_set(caller, whole); }},
                {"team_change", [&] { team_change(caller, team, change); }},
                {"team_preview", [&] { team_preview(caller, team, change, {}); }},
                {"team_delete", [&] { team_delete(caller, team); }},
            };
            for (const auto& [name, way] : ways)
                EXPECT_THAT(error_of(way), HasSubstr("something is kept from you")) << person.email << name << team;
        }
        // Nothing hangs on a team without a policy, so the same callers may change it. The answer
        // has two members, the team and its list, and no 'see_now'.
        EXPECT_EQ(team_set(caller, {"Without a policy", "", {"ana@example.com"}}).size(), 2U);
        EXPECT_EQ(team_preview(caller, "Without a policy", {{"bo@example.com", true}}, {})["sights"].size(), 0U);
        // Leaves the space as it was for the next person of the loop.
        EXPECT_EQ(team_delete(caller, "Without a policy")["removed"], 1);
    }
    const auto refusal = HasSubstr("the policy 'sales' binds the team 'sales'");
    // An unbound caller passes the check above and meets another one: a team goes only after its
    // policy.
    EXPECT_THAT(error_of([&] { team_delete(Caller::unbound(space, ana), "sales"); }), refusal);
    EXPECT_THAT(error_of([&] { team_delete_linked(space, "sales"); }), refusal);
    // Ana is still bound by one policy, so none of the refused calls took her out of Sales.
    EXPECT_EQ(Caller(space, ana).policies().size(), 1U);
}

TEST(TeamsUnderAPolicy, AreThereWhenItComesIntoForce) {
    test::GovernedSpace space;
    const auto admin = Caller::unbound(space, space.governor);
    team_set(admin, {"Sales", "", {"ana@example.com"}});
    space.propose("sales", "Sales", R"({"tables":{"people":{"columns":{"id":"allow"}}}})");
    EXPECT_EQ(space.test("sales"), "");
    // The link is asked for while the team exists. The team can still be deleted, as its policy
    // has not come into force.
    const auto link = space.ask_activation("sales");
    team_delete(admin, "Sales");
    // The decision looks for the team again, so a policy cannot come into force for nobody.
    EXPECT_THAT(error_of([&] { policy_decide(Caller::administrator(space), link); }),
                HasSubstr("the team 'Sales' does not exist"));
    // The refusal decides nothing: the version goes on waiting.
    EXPECT_EQ(space.versions("sales"), "1 pending");
}

}  // namespace
}  // namespace tavro
