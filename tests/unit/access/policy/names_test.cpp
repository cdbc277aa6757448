/*
 * Checks that a column name in a rule belongs to the table that it stands beside, both when a
 * policy is proposed and after the schema has changed under an active one. SQL looks for a column
 * that a subquery's tables lack in the outer query too, so a rule could turn into a comparison of
 * the row with itself and still run. The fixture builds specifications around one rule for people,
 * reads that table as Ana through the guard, and changes tables through a writer.
 */
#include <gmock/gmock.h>

#include "govern/recheck.h"
#include "guard/read.h"
#include "support/governed_space.h"

namespace tavro {
namespace {

using testing::HasSubstr;

// Rules say what they say, whatever becomes of the tables that they name.
struct PolicyNames : testing::Test {
    // This hook checks the active policies again after a schema change. The second test rests on
    // it, both for the closing and for the reopening.
    test::GovernedSpace space{{.after_schema_change = recheck_active_policies}};

    PolicyNames() {
        space.join_team("Sales", "ana@example.com");
        change(
            "CREATE TABLE members(id INTEGER, email TEXT); INSERT INTO members VALUES(1,'ana@example.com');"
            "INSERT INTO _tavro_tables(name,kind) VALUES('members','table')");
    }
    void change(const char* sql) {
        with_writer(space, "system", [&](db::Connection& db) { db.batch(sql); });
    }
    // The numbers of the people whom Ana sees, or her error.
    std::string people() {
        // Stays empty if the read fails, so the result is either the error or the rows.
        std::string rows;
        const auto error = test::error_of([&] {
            rows = json_text(
                sql_guard_read({space, test::person({"read"})}, "SELECT id FROM people", Json::array(), 9).at("rows"));
        });
        return error + rows;
    }
    static std::string spec(Json rule, Json scopes = Json::object()) {
        rule["columns"] = {{"id", "allow"}};
        return json_text({{"scopes", std::move(scopes)}, {"tables", {{"people", std::move(rule)}}}});
    }
    static std::string rows(const char* condition) { return spec({{"rows", condition}}); }
    static std::string scope(const char* select) {
        return spec({{"scope", "s"}, {"bind", "id"}}, {{"s", {{"key", "id"}, {"from", select}}}});
    }
};

TEST_F(PolicyNames, BelongToTheTablesThatTheyStandBeside) {
    // people has an id and a name of its own, so plain SQL would resolve several of these names to
    // the row being judged instead of refusing them.
    const std::pair<std::string, const char*> refused[] = {
        {scope("SELECT id FROM main.owners WHERE email=$person.email"), "no such column: id"},
        {rows("EXISTS (SELECT 1 FROM main.owners WHERE region=name)"), "no such column: name"},
        {rows("id IN (SELECT t.name FROM main.owners t)"), "no such column: t.name"},
        {rows("id IN (SELECT t.name FROM (main.owners t JOIN main.members m ON m.email=t.email))"),
         "no such column: t.name"},
        {rows("id IN (SELECT oid FROM main.owners)"), "no such column: oid"},
        {rows("name IS NOT \"closed\""), "should this be a string literal in single-quotes?"},
        {rows("id IN (SELECT id FROM badges)"), "write main.badges to read the base table"},
    };
    for (const auto& [rule, reason] : refused)
        EXPECT_THAT(json_text(space.propose("sales", "Sales", rule)["errors"]), HasSubstr(reason)) << rule;

    // The bare region is the owner's and t.region that of the person, so the two are really
    // compared.
    space.activate("sales", "Sales", rows("name <> '' AND EXISTS (SELECT 1 FROM main.owners WHERE region = t.region)"));
    EXPECT_EQ(people(), "[[1],[3]]");
}

TEST_F(PolicyNames, ThatWentCloseThePolicy) {
    space.activate("sales", "Sales", scope("SELECT id FROM main.members WHERE email=$person.email"));
    EXPECT_EQ(people(), "[[1]]");
    // Between the change and its check, the rule must not take the row's own `id`.
    const Caller ana(space, test::person({"read"}));
    // Loads the policies ahead of the change, so that ana still holds the rule when members loses
    // its id. If id were then taken from people, each row would be looked up under its own id, and
    // Ana would see everybody.
    ana.policies();
    change(
        "DROP TABLE members; CREATE TABLE members(person INTEGER, email TEXT);"
        "INSERT INTO members VALUES(1,'ana@example.com')");
    EXPECT_THAT(test::error_of([&] { sql_guard_read(ana, "SELECT id FROM people", Json::array(), 9); }),
                testing::Not(""));
    EXPECT_THAT(people(), HasSubstr("people"));
    const auto policy = policy_list({space, space.governor})["policies"][0];
    EXPECT_EQ(policy["broken"], true);
    EXPECT_THAT(policy["broken_reason"].get<std::string>(), HasSubstr("no such column: id"));
    EXPECT_THAT(json_text(policy_overview(Caller::administrator(space))["tasks"]),
                HasSubstr("is closed: the team sees nothing"));

    change("ALTER TABLE members RENAME COLUMN person TO id");
    EXPECT_EQ(people(), "[[1]]") << "the rule compiles again";
}

}  // namespace
}  // namespace tavro
