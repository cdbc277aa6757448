/*
 * Changes the schema under approved policies and checks what the recheck makes of it: whether a
 * policy stays in force, the reason it gives when it is broken, and the tasks it leaves. The
 * fixture's change() writes the SQL and then rechecks, while policy() and tasks() read the outcome
 * back through the listings of the governor and the administrator. RecheckOfKeys adds a policy
 * whose leak probes can be made to fail by the data alone. What has to happen in the middle of a
 * recheck is put in space.meanwhile before change() is called.
 */
#include "govern/recheck.h"

#include <gmock/gmock.h>

#include "guard/read.h"
#include "store/layout.h"
#include "store/schema.h"
#include "support/governed_space.h"

namespace tavro {
namespace {

using testing::HasSubstr;

struct Recheck : testing::Test {
    test::GovernedSpace space;

    // After a change of the schema, as the tools do it.
    void change(const char* sql) {
        with_writer(space, "system", [&](db::Connection& db) { db.batch(sql); });
        recheck_active_policies(space);
    }
    std::vector<std::string> tasks() {
        std::vector<std::string> reasons;
        const auto pending = policy_overview(Caller::administrator(space));
        for (const auto& task : pending["tasks"]) reasons.push_back(task["reason"]);
        return reasons;
    }
    // Takes the first policy of the list, so the tests that use it activate a single one.
    Json policy() { return policy_list({space, space.governor})["policies"][0]; }
};

TEST_F(Recheck, TellsWhatCameAfterATeamPolicy) {
    space.activate("sales", "Sales", R"({"tables": {"people": {"columns": {"id": "allow"}}}})");
    EXPECT_TRUE(tasks().empty());
    // CREATE TABLE writes no row to _tavro_tables, so the batch enters 'visits' there itself.
    change(
        "ALTER TABLE people ADD COLUMN bonus INTEGER; CREATE TABLE visits(id); "
        "INSERT INTO _tavro_tables(name,kind) VALUES('visits','table')");
    EXPECT_THAT(
        tasks(),
        testing::UnorderedElementsAre(
            "the column 'people.bonus' appeared after policy 'sales' v1: it is hidden from team 'Sales' until "
            "the allow-list names it",
            "the table 'visits' appeared after policy 'sales' v1 was approved: team 'Sales' cannot see it (fail "
            "closed) until a policy version binds it to a scope"));
    // Additions break nothing: the one column that the policy allows, people.id, is still there.
    EXPECT_EQ(policy()["broken"], false);
    // Rechecks with no change in between. The count below stays at 2, so the tasks that are
    // already there are not written again.
    recheck_active_policies(space);
    EXPECT_THAT(json_text(policy_overview(Caller::administrator(space))["tasks"]),
                testing::AllOf(HasSubstr(R"("name":"people.bonus","open":false,"for_all":"each column appeared after)"),
                               HasSubstr(R"("name":"visits","open":false,"for_all":"each table appeared after)")));
    EXPECT_EQ(store_reader(space.store)->count("SELECT count(*) FROM _tavro_tasks"), 2) << "the same tasks stay";
    const auto listed = policy_list({space, space.governor});
    std::vector<std::string> members;
    // ElementsAre also compares the order, and this one is not alphabetical: the test relies on
    // Json keeping its members as they were inserted.
    for (const auto& [name, value] : listed["open_tasks"][0].items()) members.push_back(name);
    EXPECT_THAT(members, testing::ElementsAre("id", "kind", "policy", "table", "reason", "created_at"))
        << "the kind is for the console";

    change("ALTER TABLE people RENAME COLUMN id TO number");
    EXPECT_EQ(policy()["broken_reason"], "people: the column 'people.id' no longer exists");
    EXPECT_THAT(json_text(Json(tasks())), HasSubstr("is broken for this table and the team cannot see it"));
    // The old name is enough to bring the policy back. The recheck judges by the schema as it is
    // now and asks for no new approval.
    change("ALTER TABLE people RENAME COLUMN number TO id");
    EXPECT_EQ(policy()["broken"], false);

    policy_decide(Caller::administrator(space), space.ask_retirement("sales"));
    EXPECT_TRUE(tasks().empty());
}

TEST_F(Recheck, NamesEveryTableThatIsGone) {
    space.activate(
        "sales", "Sales",
        R"({"tables": {"badges": {"columns": {"id": "allow"}}, "salaries": {"columns": {"amount": "allow"}}}})");
    change("DROP TABLE salaries");
    change("DROP TABLE badges");
    // 'salaries' went first but is named second, so the reason is put together anew from all that
    // is missing, not appended to drop by drop.
    EXPECT_EQ(policy()["broken_reason"],
              "badges: the table 'badges' no longer exists; salaries: the table 'salaries' no longer exists");
}

TEST_F(Recheck, TellsWhatAClientSeesUnmasked) {
    // A client's policy lists what to hide and leaves the rest open, the reverse of a team's
    // allow-list. So an addition here is a thing that shows, not one that is missing.
    space.activate("chat", "chat", R"({"tables": {"people": {"columns": {"salary": "hide"}}, "salaries": "hide"}})");
    change(
        "ALTER TABLE people ADD COLUMN bonus INTEGER; ALTER TABLE salaries ADD COLUMN bonus INTEGER;"
        "CREATE TABLE visits(id); INSERT INTO _tavro_tables(name,kind) VALUES('visits','table')");
    // Three additions make two tasks, for people.bonus and for visits. The table salaries is
    // hidden whole, which covers its new column too.
    EXPECT_THAT(tasks(), testing::UnorderedElementsAre(HasSubstr("client 'chat' sees it unmasked"),
                                                       HasSubstr("client 'chat' sees it UNMASKED")));
    // One lost column hides its table from the client, not the others.
    change("DROP VIEW top_people; ALTER TABLE people DROP COLUMN salary");
    // SQLite refuses to drop a column that a view still uses, which is why the view goes first.
    EXPECT_EQ(policy()["broken_reason"], "people: the column 'people.salary' no longer exists");
    Person ana = test::person({"read"});
    ana.client = "chat";
    EXPECT_EQ(sql_guard_read({space, ana}, "SELECT count(*) FROM orders", Json::array(), 1)["rows"][0][0], 4);
}

// An earlier release let a rule name a table without `main.`, and served what the reader's other teams see of it.
TEST_F(Recheck, DoubtsTheRulesThatAnEarlierReleaseApproved) {
    space.activate("sales", "Sales", R"({"tables": {"people": {"columns": {"id": "allow"}}}})");
    // Opens the workspace file directly, forgets that step 13 was done and lets update_schema run
    // over the policies as they are stored now. Afterwards they count as broken until a recheck
    // has passed them.
    const auto open_as_after_that_release = [&] {
        const auto [file, key] = workspace_file(space.folder.path(), "default", test::kMasterKey);
        auto db = db::Connection::writer(file);
        apply_key(db, key);
        db.batch("DELETE FROM _tavro_form_steps WHERE number=13");
        update_schema(db);
    };
    open_as_after_that_release();
    EXPECT_EQ(policy()["broken"], true) << "nobody reads by a rule that was not checked";
    recheck_active_policies(space);
    EXPECT_EQ(policy()["broken"], false);

    // Writes the condition straight into the approved version, past the checks of a proposal.
    // json_set adds the member, as the spec had no 'rows' before.
    space.execute(
        "UPDATE _tavro_policy_versions SET spec=json_set(spec, '$.tables.people.rows', 'NOT EXISTS (SELECT 1 FROM badges)')");
    open_as_after_that_release();
    recheck_active_policies(space);
    EXPECT_THAT(policy()["broken_reason"].get<std::string>(), HasSubstr("write main.badges to read the base table"));
    EXPECT_THAT(tasks(), testing::ElementsAre(HasSubstr("or a new version is approved")));
}

// For SQL the key 7.0 is the badge 7, for the leak probes it is another.
struct RecheckOfKeys : Recheck {
    // The column k has no type, so SQLite keeps each value as it is written: 7 as an integer, 7.0
    // as a real. The tests switch the leak probes between passing and failing by that alone.
    RecheckOfKeys() {
        space.join_team("Sales", "ana@example.com");
        space.execute(
            "CREATE TABLE keys(k); INSERT INTO keys VALUES(7);"
            "INSERT INTO _tavro_tables(name,kind) VALUES('keys','table')");
        space.activate("sales", "Sales", R"({"scopes": {"keys": {"key": "id", "from": "SELECT k FROM main.keys"}},
            "tables": {"badges": {"scope": "keys", "bind": "id", "columns": {"id": "allow"}}}})");
        EXPECT_EQ(badges(), "");
    }
    // Why Ana cannot read them.
    std::string badges() {
        // error_of gives "" when nothing is thrown, so an empty answer means that the read went
        // through.
        return test::error_of([&] {
            sql_guard_read({space, test::person({"read"})}, "SELECT * FROM badges", Json::array(), 9);
        });
    }
};

TEST_F(RecheckOfKeys, ClosesAPolicyThatLeaksUntilItsProbesPassAgain) {
    // A REAL column turns the inserted 7 into 7.0. Table and column still exist under their names,
    // so it is the probe that closes the policy and not a missing part.
    change("DROP TABLE keys; CREATE TABLE keys(k REAL); INSERT INTO keys VALUES(7)");
    EXPECT_EQ(policy()["broken_reason"], "leak probe failed after a schema change");
    EXPECT_THAT(badges(), HasSubstr("not available"));
    // Probes that cannot run prove nothing, even for the tables of the approval.
    space.meanwhile = [] { throw Error("no scripts today"); };
    change("DROP TABLE keys; CREATE TABLE keys(k); INSERT INTO keys VALUES(7)");
    EXPECT_EQ(policy()["broken"], true);
    // The hook is spent after one recheck. This one can run its probes and opens the policy again.
    recheck_active_policies(space);
    EXPECT_EQ(policy()["broken"], false);
    EXPECT_EQ(badges(), "");
}

TEST_F(RecheckOfKeys, ProbesOnlyThePoliciesWhoseTablesChanged) {
    // execute() does not recheck. From here on the probes would fail if they ran, so a policy that
    // stays unbroken shows that they did not run.
    space.execute("UPDATE keys SET k=7.0");
    change(
        "ALTER TABLE orders ADD COLUMN more; DROP VIEW raw_orders; CREATE TABLE visits(id);"
        "INSERT INTO _tavro_tables(name,kind) VALUES('visits','table')");
    EXPECT_EQ(policy()["broken"], false) << "the change does not concern the policy";
    // The policy lists no table 'keys', but its scope selects from it, and that is enough to have
    // it probed.
    change("ALTER TABLE keys ADD COLUMN since");
    EXPECT_EQ(policy()["broken"], true) << "its condition reads the changed table";

    space.execute("UPDATE keys SET k=7");
    // No schema has changed since, yet the policy is probed again because it is broken.
    recheck_active_policies(space);
    EXPECT_EQ(policy()["broken"], false);
    space.execute("UPDATE keys SET k=7.0");
    change("ALTER TABLE badges ADD COLUMN since");
    EXPECT_EQ(policy()["broken"], true) << "it shows the changed table";
}

TEST_F(Recheck, APolicyThatIsRetiredMeanwhileLeavesNoTasks) {
    space.activate("chat", "chat", R"({"tables": {"salaries": "hide"}})");
    space.activate("sales", "Sales", R"({"tables": {"people": {"columns": {"id": "allow"}}}})");
    const auto retirement = space.ask_retirement("sales");
    // The link was asked for before, so that the hook has only to decide it. It runs inside the
    // recheck that change() starts, when 'sales' has just gained a hidden column to report.
    space.meanwhile = [&] { policy_decide(Caller::administrator(space), retirement); };
    change("ALTER TABLE people ADD COLUMN bonus INTEGER");
    // The hook is empty once it has run, which proves that the retirement fell into the recheck.
    EXPECT_FALSE(space.meanwhile);
    EXPECT_THAT(tasks(), testing::IsEmpty());
}

TEST_F(Recheck, AProbeThatTheServersStopEndsClosesNoPolicy) {
    space.join_team("Sales", "ana@example.com");
    // LIMIT ends the recursion after 5000 rows, 'more 1' to 'more 5000', which gives the probe
    // much to read.
    change(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n LIMIT 5000) "
        "INSERT INTO badges(code) SELECT 'more '||i FROM n");
    space.activate("sales", "Sales", R"({"tables": {"badges": {"columns": {"code": "allow"}}}})");
    // The stop comes after the activation, which needs probes that run to their end. A probe that
    // is cut short is no failed probe, so the policy stays in force.
    space.server_stop.request_stop();
    change("ALTER TABLE badges ADD COLUMN more");
    EXPECT_EQ(policy()["broken"], false);
}

}  // namespace
}  // namespace tavro
