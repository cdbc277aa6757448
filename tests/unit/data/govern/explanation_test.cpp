/*
 * Pins what policy_explain tells a governor about a team, a person, or either of them through a
 * client. The tests put policies or rights in place, ask through explain() and compare the entry
 * of one table as text, so that columns, rows and reasons are checked together.
 */
#include "govern/explanation.h"

#include <gtest/gtest.h>

#include "support/governed_space.h"

namespace tavro {
namespace {

struct Explanation : testing::Test {
    test::GovernedSpace space;

    // The first argument is a team name or the address of a person, and may be empty when a client
    // is given.
    Json explain(const char* who, const char* client = "") {
        return policy_explain({space, space.governor}, who, client);
    }
    static std::string table(const Json& explanation, const char* name) {
        for (const auto& entry : explanation["tables"])
            if (entry["table"] == name) return json_text(entry);
        return "no entry";
    }
};

TEST_F(Explanation, OfATeamAndThroughAClient) {
    space.activate("sales", "Sales", R"({"scopes": {"mine": {"key": "r", "from": "SELECT region FROM main.owners"}},
        "tables": {"badges": {"columns": {"code": "allow"}}, "people": {"scope": "mine", "bind": "region",
            "rows": "id > 0", "columns": {"id": "allow", "name": "allow", "email": {"mask": "initial"}}}}})");
    // Stricter than the team policy on both tables: it masks a name that the team sees in clear
    // and hides badges whole.
    space.activate("chat", "chat",
                   R"({"tables": {"people": {"columns": {"name": {"mask": "initial"}}}, "badges": "hide"}})");
    const auto team = explain(" Sales ");
    EXPECT_EQ(team["subject"], "Sales");
    EXPECT_EQ(team["policies"], Json::array({"sales@1"}));
    // Region and salary are not in the policy and are listed as hidden, although the scope binds
    // on region. The scope and the condition of the rows are joined by "and" in one sentence.
    EXPECT_EQ(
        table(team, "people"),
        R"j({"table":"people","columns":[{"column":"id","access":"allow"},{"column":"name","access":"allow"},)j"
        R"j({"column":"email","access":"mask(initial)"},{"column":"region","access":"hidden"},)j"
        R"j({"column":"salary","access":"hidden"}],"rows":["Sales (policy sales@1): rows whose column region is )j"
        R"j(in the scope 'mine' (SELECT region FROM main.owners) and id > 0"]})j");
    EXPECT_EQ(
        table(team, "salaries"),
        R"({"table":"salaries","visible":false,"why":"no active team policy mentions it, or it is broken or hidden"})");

    const auto through = explain("Sales", "Chat");
    EXPECT_EQ(through["client_policy"], "chat@1");
    // The team may read badges.code, but a table that the client hides is explained without
    // columns. For people.name the mask of the client wins over the "allow" of the team.
    EXPECT_EQ(table(through, "badges").find("columns"), std::string::npos);
    EXPECT_NE(table(through, "people").find(R"j({"column":"name","access":"mask(initial)"})j"), std::string::npos);
}

TEST_F(Explanation, OfAPersonWithoutAPolicy) {
    const auto person = explain("Bo@Example.com ");
    EXPECT_EQ(person["subject"], "Bo@Example.com");
    EXPECT_EQ(person["governed"], false);
    EXPECT_EQ(table(person, "badges"),
              R"j({"table":"badges","columns":[{"column":"id","access":"allow"},{"column":"code","access":"allow"}],)j"
              R"j("rows":["all rows (no team policy applies)"]})j");

    // The last list holds what is hidden from the person. No policy is involved, yet the table is
    // closed and the reason names the rights.
    person_set(space, "bo@example.com", std::vector<std::string>{"read"}, std::vector<std::string>{"badges"});
    EXPECT_EQ(table(explain("bo@example.com"), "badges"),
              R"({"table":"badges","visible":false,"why":"hidden by the client policy or the person's rights"})");
}

TEST_F(Explanation, OfNobodyIsRefused) {
    for (const char* who : {"", "Marketing"}) EXPECT_THROW(explain(who), Error) << who;
    // Without a person or team the client alone is explained, even when it has no policy.
    EXPECT_EQ(explain("", "chat")["governed"], false);
}

}  // namespace
}  // namespace tavro
