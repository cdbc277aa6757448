/*
 * Proposes access policies for teams and agent clients and pins the answers: the generated rules,
 * the refusals, and the errors found when a spec is compiled against the tables. A proposal can
 * fail in two ways. A bad name, kind, principal or text throws, while a bad spec is stored as a
 * draft that lists its errors. Each test has its own governed space, so policies and versions made
 * by earlier lines of a test decide what later lines may do.
 */
#include "govern/drafts.h"

#include <gmock/gmock.h>

#include "defs/views.h"
#include "support/governed_space.h"

namespace tavro {
namespace {

using test::error_of;
using testing::HasSubstr;

// A small valid spec for the tests in which the name, the principal or the version matters and not
// the rule.
constexpr std::string_view kIds = R"({"tables": {"people": {"columns": {"id": "allow"}}}})";

struct Drafts : testing::Test {
    test::GovernedSpace space;

    // The error list of a proposal, as "path: error".
    std::string errors(const std::string& principal, std::string_view spec) {
        // The name 'tried' is the same in each call, so a second call replaces the first draft. A
        // policy name keeps its principal, so one test has to pass the same principal throughout.
        const auto answer = space.propose("tried", principal, spec);
        EXPECT_EQ(answer["valid"], answer["errors"].empty());
        std::vector<std::string> lines;
        for (const auto& error : answer["errors"])
            lines.push_back(error["path"].get<std::string>() + ": " + error["error"].get<std::string>());
        return join(lines, "\n");
    }
};

// The spaces around the name are cut off and $team becomes the quoted team name, so region=$team
// is shown as region='Sales'. The columns come in the order of their names, not in that of the
// spec, and columns that the spec does not mention are left out.
TEST_F(Drafts, AnswerWithWhatAPersonWillApprove) {
    const auto answer =
        space.propose(" sales ", "Sales", R"({"tables": {"people": {"rows": "region=$team", "columns": {"id": "allow",
            "salary": "hide", "email": {"mask": "email_prefix", "args": [2]}}}}})");
    EXPECT_EQ(json_text(answer),
              R"j({"policy":"sales","version":1,"status":"draft","replaced_draft":false,"valid":true,"errors":[],)j"
              R"j("generated_sql":{"people":{"visible_when":"(region='Sales')","columns":)j"
              R"j({"email":"mask(email_prefix(2))","id":"allow","salary":"hidden"}}},)j"
              R"j("next":"`policy_test(name)` runs the leak probes; then `policy_request_activation(name)` gives the )j"
              R"j(link a person opens to approve it."})j");
}

TEST_F(Drafts, RefuseWhatNobodyCouldApprove) {
    const std::string name = "`name`: letters, digits, space, - _ . (60 characters at most)";
    const std::string text = "The rule in plain words";
    // Each case breaks one field of an otherwise acceptable proposal, in the order name, kind,
    // principal, text, spec. The name of 61 letters is one over the limit. The text that is too
    // short has 19 characters and 5 spaces, 24 in all, so it is refused only if trailing spaces do
    // not count. Team names are compared exactly: 'sales' is not 'Sales'.
    const std::vector<std::pair<PolicyProposal, std::string>> cases = {
        {{"", "team", "Sales", text, {}}, name},
        {{"a/b", "team", "Sales", text, {}}, name},
        {{std::string(61, 'a'), "team", "Sales", text, {}}, name},
        {{"a", "Team", "Sales", text, {}}, "`kind` is \"team\" or \"client\""},
        {{"a", "client", " ", text, {}},
         "`principal`: a team name (kind=team) or an agent client key such as \"claude\" (kind=client)"},
        {{"a", "team", "Sales", "nineteen characters     ", {}},
         "`text`: the rule in plain words (20 characters at least): it is what the person reads when they approve"},
        {{"a", "team", "Sales/1", text, {}}, "a team name is letters, digits, space, - _ ."},
        {{"a", "team", "sales", text, {}},
         "the team 'sales' does not exist: the administrator creates teams (`team_list` shows them)"},
    };
    for (const auto& [proposal, error] : cases)
        EXPECT_EQ(error_of([&] { policy_propose({space, space.governor}, proposal); }), error);
    // The proposal has an empty name too, but the answer is about the right: who may propose is
    // settled before the fields are looked at.
    EXPECT_THAT(error_of([&] {
                    policy_propose({space, test::person({"read"})}, cases[0].first);
                }),
                HasSubstr("right 'govern' missing"));
}

TEST_F(Drafts, KeepOnePolicyForEachPrincipal) {
    space.propose("sales", "Sales", kIds);
    space.propose("chat", "chat", R"({"tables": {}})");
    // The tie holds in both directions: a name cannot move to another principal, and a principal
    // that has a policy cannot get one under another name.
    EXPECT_EQ(error_of([&] { space.propose("sales", "Support", kIds); }),
              "the policy 'sales' is for team 'Sales': its kind and principal do not change (propose a new name)");
    EXPECT_EQ(error_of([&] { space.propose("more", "Sales", kIds); }),
              "'Sales' already has the policy 'sales': propose a new version of it (same name) instead of a second "
              "policy");
    EXPECT_THAT(
        error_of([&] {
            // Client keys are compared without regard to case, unlike team names, so CHAT meets
            // the policy of chat.
            policy_propose({space, space.governor}, {"more", "client", "CHAT", "What the chat client may read", {}});
        }),
        HasSubstr("'chat' already has the policy 'chat'"));
}

TEST_F(Drafts, TakeANewNumberOnlyOverAnApprovedVersion) {
    EXPECT_EQ(space.propose("sales", "Sales", kIds)["replaced_draft"], false);
    EXPECT_EQ(space.test("sales"), "");
    EXPECT_EQ(space.versions("sales"), "1 tested");
    // A version that was tested but not approved is overwritten in place. It keeps the number 1
    // and falls back to draft, because the test was of the old spec.
    EXPECT_EQ(space.propose("sales", "Sales", kIds)["replaced_draft"], true);
    EXPECT_EQ(space.versions("sales"), "1 draft");
    space.activate("sales", "Sales", kIds);
    EXPECT_EQ(error_of([&] { space.test("sales"); }),
              "version 1 of 'sales' is already active: propose a change to create a new version");
    // Version 1 is active now and must stay as it was approved, so the change gets the number 2.
    // The next proposal replaces that draft and keeps the 2, even though its spec is invalid.
    EXPECT_EQ(space.propose("sales", "Sales", kIds)["version"], 2);
    EXPECT_EQ(space.propose("sales", "Sales", R"({"tables": 1})")["version"], 2);
    EXPECT_EQ(space.versions("sales"), "1 active, 2 draft");
    // A draft with errors can be stored but not tried: the test gives back the error of the spec.
    EXPECT_THAT(space.test("sales"), HasSubstr("$.tables"));
}

TEST_F(Drafts, AreCompiledAgainstTheTables) {
    const std::string view = "the generated view is not valid or reads what a policy may not read: ";
    // Builds the spec as Json, so that quotes in a condition are escaped. Column id is allowed
    // throughout, which leaves the condition as the only possible source of an error.
    const auto rows = [](const std::string& condition) {
        return json_text({{"tables", {{"people", {{"rows", condition}, {"columns", {{"id", "allow"}}}}}}}});
    };
    // An empty error means that the spec is accepted. Conditions may read other tables of the
    // workspace, such as salaries and owners, without the policy listing them, but not the schema,
    // the internal tables or functions outside the closed set. The first spec has two faults and
    // both are reported, one on each line. The semicolon is refused without the prefix about the
    // generated view.
    const std::vector<std::pair<std::string, std::string>> team = {
        {R"({"tables": {"gone": {"columns": {"id": "allow"}}, "people": {"columns": {"age": "allow"}}}})",
         "$.tables.gone: the table 'gone' no longer exists\n"
         "$.tables.people: the column 'people.age' no longer exists"},
        {R"({"tables": {"people": {"columns": {"id": "hide"}}}})",
         "$.tables.people.columns: no column of this table is visible: list at least one column as \"allow\" or "
         "{\"mask\": ..}"},
        {R"({"tables": {"people": {"columns": {"id": {"mask": "x_city"}}}}})",
         "spec.tables.people.columns.id: no transform 'city' is defined (extension_transform_list shows them)"},
        {rows("id IN (SELECT person_id FROM main.salaries WHERE amount > 3500)"), ""},
        {rows("EXISTS (SELECT 1 FROM main.owners WHERE email=$person.email)"), ""},
        {rows("age > 3"), "$.tables.people: " + view + "no such column: age"},
        {rows("1; DROP TABLE people"), "$.tables.people: ';' is not allowed"},
        {rows("id IN (SELECT rootpage FROM main.sqlite_master)"),
         "$.tables.people: " + view + "the schema is not readable under an access policy"},
        {rows("EXISTS (SELECT 1 FROM main._tavro_connector_secrets WHERE vals LIKE 'a%')"),
         "$.tables.people: " + view + "a policy reads the workspace's own tables, not '_tavro_connector_secrets'"},
        {rows("random() > 0"),
         "$.tables.people: " + view + "the function 'random' is not in the closed set of a policy"},
    };
    for (const auto& [spec, error] : team) EXPECT_EQ(errors("Sales", spec), error) << spec;
    // A condition that does not parse fails when the view is created, so the error is reported at
    // the root of the spec and not at the table.
    EXPECT_THAT(errors("Sales", rows("id = = 1")), HasSubstr("$: policy view 'people' cannot be created"));
}

TEST_F(Drafts, TellThatAViewIsNoTable) {
    // The join makes the view read two tables. The error names both in alphabetical order, not in
    // the order of the SQL.
    view_define({space, test::full_person()},
                {.name = "staff", .sql = "SELECT people.id FROM people JOIN owners USING(email)"});
    EXPECT_EQ(errors("Sales", R"({"tables": {"staff": {"columns": {"id": "allow"}}}})"),
              "$.tables.staff: 'staff' is a view, and policies are for tables: it reads owners, people");
}

TEST_F(Drafts, NameNoTableThatAViewOnceRead) {
    const Caller author(space, test::full_person());
    view_define(author, {.name = "beneath", .sql = "SELECT id FROM people JOIN salaries ON person_id=id"});
    // Stored while beneath still joins salaries and not defined again afterwards. Once beneath
    // reads people alone, the answer for kept has to follow it: naming salaries would tell the
    // proposer of a table that the view no longer reads.
    view_define(author, {.name = "kept", .sql = "SELECT id FROM beneath", .persisted = true});
    view_define(author, {.name = "beneath", .sql = "SELECT id FROM people"});
    space.activate("sales", "Sales", kIds);
    space.join_team("Sales", "ana@example.com");
    const Json spec = {{"tables", {{"kept", {{"columns", {{"id", "allow"}}}}}}}};
    const auto answer = policy_propose({space, test::person({"govern"})},
                                       {"tried", "team", "Support", "What its members may read", spec});
    EXPECT_EQ(answer["errors"][0]["error"], "'kept' is a view, and policies are for tables: it reads people");
}

TEST_F(Drafts, AreTriedByNobodyWhoCouldGuessWhatIsKeptFromThem) {
    // Proposes a rule for the rows, then tries it as a governor with the given hidden entries and
    // client. Gives the text of the refusal, or an empty string when the trial runs.
    const auto refusal = [&](const std::vector<std::string>& hidden, std::string_view rows,
                             std::string_view client = "") {
        space.propose("sales", "Sales",
                      json_text({{"tables", {{"people", {{"rows", rows}, {"columns", {{"id", "allow"}}}}}}}}));
        auto governor = test::person({"govern"}, hidden);
        governor.client = client;
        return error_of([&] { policy_test({space, governor}, "sales"); });
    };
    const auto refused = HasSubstr("chooses rows by values that are kept from you");
    // A trial tells whether a rule shows any rows. With the first condition a governor who may not
    // see salaries could learn whether Ada earns more than 4900, and by changing the number find
    // the amount.
    const std::string_view of_salary = "name LIKE 'Ada%' AND salary > 4900", of_region = "region = 'north'";
    EXPECT_THAT(refusal({"people.salary"}, of_salary), refused);
    EXPECT_EQ(refusal({"people.salary"}, of_region), "");
    // A table that is hidden whole counts as well when only a subquery reads it.
    EXPECT_THAT(refusal({"salaries"}, "EXISTS (SELECT 1 FROM main.salaries WHERE amount > 4900)"), refused);
    space.policy("chat", "client", "chat", R"({"tables": {"people": {"columns": {"salary": "hide"}}}})");
    // Nothing is hidden from the governor in person here, but the policy of the client hides the
    // salary. The same rule without that client passes below.
    EXPECT_THAT(refusal({}, of_salary, "chat"), refused);
    EXPECT_EQ(refusal({}, of_region, "chat"), "");
    EXPECT_EQ(refusal({}, of_salary), "");
}

TEST_F(Drafts, OfAClientMayHideATableWhole) {
    // Badges shows no column at all, which is an error in the policy of a team. In that of a
    // client it hides the table, as the short form "hide" does for salaries.
    constexpr std::string_view kHiding = R"({"tables": {"salaries": "hide",
        "badges": {"columns": {}, "unlisted_columns": "hide"}, "people": {"columns": {"salary": "hide"}}}})";
    EXPECT_EQ(errors("chat", kHiding), "");
    EXPECT_EQ(space.test("tried"), "");
}

}  // namespace
}  // namespace tavro
