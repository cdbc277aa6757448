/*
 * Opens a workspace whose active policies have not been proved yet and pins what a member may read
 * before, during and after the first checks. The constructor of the fixture approves two policies
 * and drops their proofs, open() starts a store on the same folder and marks what is owed, and
 * check() works it off. The space `earlier` stays open on the same data, so owed() and passed()
 * can follow the progress from outside. Proofs are kept for each table, so a table can open while
 * its policy is still owed.
 */
#include "govern/first_checks.h"

#include <gmock/gmock.h>

#include "catalog/visible.h"
#include "defs/visible_definitions.h"
#include "govern/recheck.h"
#include "govern/teams.h"
#include "guard/agent_write.h"
#include "guard/read.h"
#include "policy/history.h"
#include "support/governed_space.h"

namespace tavro {
namespace {

using test::error_of;
using testing::HasSubstr;

// Two tables in one policy, so that one can be proved while the other is not.
constexpr auto kPeople =
    R"({"tables": {"people": {"columns": {"id": "allow"}}, "orders": {"columns": {"id": "allow"}}}})";
constexpr auto kBadges = R"({"tables": {"badges": {"columns": {"code": "allow"}}}})";

// A workspace with two policies that an earlier build has approved, and what a server makes of it that opens it.
struct FirstChecksOfAnUpgrade : testing::Test {
    test::GovernedSpace earlier;
    test::PolicyTrials trials;
    std::stop_source server_stop;
    bool stops_early = false;  // the server, as soon as the first table is proved
    std::optional<Store> opened;
    const Person ana = test::person({"read", "write"});

    FirstChecksOfAnUpgrade() {
        earlier.join_team("Sales", ana.email);
        earlier.activate("sales", "Sales", kPeople);
        earlier.activate("support", "Support", kBadges);
        forget_checks();
    }
    // As an upgrade does.
    void forget_checks() const {
        // Neither statement has a WHERE, so every version and policy is affected. A test that
        // activates another version has to call this again afterwards.
        earlier.execute("UPDATE _tavro_policy_versions SET passed=NULL; UPDATE _tavro_policies SET broken=3");
    }

    Store& open() {
        auto hooks = trials.hooks();
        // Serves as a look at the progress: when functions are installed on a connection after the
        // first proof is stored, the server is told to stop.
        hooks.install_functions = [this](Store&, db::Connection&) {
            if (stops_early && passed() != "") server_stop.request_stop();
        };
        hooks.after_schema_change = recheck_active_policies;
        // The lambda holds its own copy of the masks, because hooks is moved into the store below.
        hooks.at_opening = {
            [masks = hooks.script_masks](const Store&, db::Connection& db) { owe_first_checks(db, *masks); }};
        // Closes the old store before another one opens the same folder.
        opened.reset();
        return opened.emplace(earlier.folder.path(), "default", test::kMasterKey, std::move(hooks));
    }
    // Until nothing is owed, or the server stops.
    void check() {
        // The token is taken anew for each check. A stop cannot be withdrawn, so a test that goes
        // on after one has to replace server_stop first.
        FirstChecks checks(server_stop.get_token());
        checks.begin(*opened);
    }
    std::string owed() const { return earlier.rows("SELECT name FROM _tavro_policy_versions WHERE checking=1"); }
    std::string passed() const {
        // The keys of the stored JSON are the names of the proved tables. While passed is NULL,
        // json_each gives no rows and the result is empty.
        return earlier.rows("SELECT j.key FROM _tavro_policy_versions v, json_each(v.passed) j ORDER BY j.key");
    }
    // Why Ana does not read it.
    std::string read(std::string_view sql) {
        return error_of([&] { sql_guard_read({*opened, ana}, sql, Json::array(), 9); });
    }
};

TEST_F(FirstChecksOfAnUpgrade, AreToldOnEveryRoadToWhomTheyConcern) {
    // Counts the policies of the workspace, Sales and Support, although only that of Sales
    // concerns Ana.
    const std::string told = "the policies are being checked: 0 of 2";
    const Caller member(open(), ana);
    for (const auto* sql : {"SELECT * FROM people", "SELECT count(*) FROM PEOPLE", "SELECT * FROM late_orders",
                            "WITH p AS (SELECT id FROM people) SELECT max(id) FROM p"})
        EXPECT_EQ(read(sql), told) << sql;
    // Each of these reaches the table without a plain SELECT by the member. All have to give the
    // same message, or a table that is only waiting would look as if it did not exist.
    const std::pair<const char*, std::function<void()>> roads[] = {
        {"the list of tables", [&] { member.sight().sees("people"); }},
        {"a column", [&] { member.sight().sees("people", "id"); }},
        {"the history", [&] { history_as_seen(member, {.table = "people"}); }},
        {"a stored row", [&] { select_as_shown(member.person, member.policy(), "people", "1"); }},
        {"the list of views", [&] { VisibleDefinitions(member).contains_view("late_orders"); }},
        {"a write", [&] { sql_execute(member, "UPDATE people SET id=id", Json::array(), {}); }},
    };
    for (const auto& [road, take] : roads) EXPECT_EQ(error_of(take), told) << road;

    EXPECT_THAT(read("SELECT * FROM badges"), HasSubstr("not available")) << "no policy shows it to her";
    // The administrator is not under the policies and does not wait for them.
    EXPECT_NO_THROW(sql_guard_read(Caller::administrator(*opened), "SELECT * FROM people", Json::array(), 9));
    check();
    EXPECT_EQ(read("SELECT * FROM people"), "");
    EXPECT_THAT(read("SELECT * FROM late_orders"), HasSubstr("refused")) << "it reads a column that she does not see";
    open();
    EXPECT_EQ(owed(), "") << "what was proved is not tried again";
}

TEST_F(FirstChecksOfAnUpgrade, GoOnWhereAServerWasStopped) {
    stops_early = true;
    open();
    check();
    // The stop leaves both tables of sales proved and badges not. Sales is still owed as a policy,
    // but its stored proofs are enough to open people at the next start.
    EXPECT_EQ(passed(), "orders people");
    EXPECT_EQ(owed(), "sales support");
    open();
    EXPECT_EQ(read("SELECT * FROM people"), "") << "before the check goes on";
    stops_early = false;
    server_stop = {};
    check();
    EXPECT_EQ(owed(), "");
    EXPECT_EQ(passed(), "badges orders people");
}

TEST_F(FirstChecksOfAnUpgrade, AChangeOfTheTablesNeitherWaitsNorGoesUnchecked) {
    open();
    // Runs in the middle of a trial. The change goes through while both policies are still owed,
    // so a writer does not wait for the checks to end.
    trials.meanwhile = [&] {
        with_writer(*opened, "system", [](db::Connection& db) { db.batch("ALTER TABLE people ADD COLUMN bonus"); });
        EXPECT_EQ(owed(), "sales support");
    };
    check();
    EXPECT_EQ(owed(), "");
    // The new column is noticed by the recheck that follows a change of the schema, which leaves a
    // task for it.
    EXPECT_THAT(earlier.rows("SELECT reason FROM _tavro_tasks"), HasSubstr("the column 'people.bonus' appeared"));
    open();
    EXPECT_EQ(owed(), "");
}

// A table is proved as it was when it was tried.
TEST_F(FirstChecksOfAnUpgrade, CloseATableThatChangesAfterItsTrialOrWithinIt) {
    const auto change = [this](const char* sql) {
        with_writer(*opened, "system", [&](db::Connection& db) { db.batch(sql); });
    };
    stops_early = true;
    open();
    // Orders changes while it is being tried, so the result is about a table that no longer exists
    // in that form and is not stored. People is proved in the same run.
    trials.meanwhile = [&] { change("ALTER TABLE orders ADD COLUMN within"); };
    check();
    EXPECT_EQ(passed(), "people");
    EXPECT_THAT(read("SELECT * FROM orders"), HasSubstr("being checked"));
    EXPECT_EQ(read("SELECT * FROM people"), "");
    // The proof of people was stored already, but it covers the old columns. The table closes
    // again until the next check.
    change("ALTER TABLE people ADD COLUMN after");
    EXPECT_THAT(read("SELECT * FROM people"), HasSubstr("being checked"));
    stops_early = false;
    server_stop = {};
    check();
    EXPECT_EQ(read("SELECT * FROM people"), "");
}

// Neither waits for the policies, nor does what a person without one asks about others.
TEST_F(FirstChecksOfAnUpgrade, ConcernNoOtherQuestion) {
    const Caller member(open(), ana);
    // Badges is not in her policy, so the answer is the usual one with the tables that she has,
    // although these are still unchecked.
    EXPECT_THAT(error_of([&] { visible_columns(*store_reader(*opened), member.sight(), "badges"); }),
                HasSubstr("unknown. Tables in this space: orders, people."));
    const auto preview = team_preview(Caller::administrator(*opened), "Sales", {{"new@example.com", true}}, {"read"});
    EXPECT_EQ(preview["sights"][0]["sees"], parse_json(R"(["orders","people"])").value());
}

TEST_F(FirstChecksOfAnUpgrade, ConcernNoVersionThatAPersonApprovesMeanwhile) {
    open();
    // The new version shows name, which the owed one did not. It is readable at once, and the
    // check that follows must not close it.
    earlier.activate("sales", "Sales", R"({"tables": {"people": {"columns": {"name": "allow"}}}})");
    EXPECT_EQ(read("SELECT name FROM people"), "");
    check();
    EXPECT_EQ(read("SELECT name FROM people"), "");
}

// Its rule makes a value that is too large, at every start again.
TEST_F(FirstChecksOfAnUpgrade, TryATableOnceAndLastThatIsBeyondTheLimits) {
    earlier.activate("sales", "Sales",
                     R"({"tables": {"orders": {"rows": "length(note || note) > 0", "columns": {"id": "allow"}}}})");
    // hex() makes two characters of each byte, so the note has 18,000,000. The rule joins it to
    // itself, which gives 36,000,000 and is over 32 MB.
    earlier.execute("UPDATE orders SET note=hex(zeroblob(9000000)) WHERE id=10");
    forget_checks();
    stops_early = true;
    open();
    check();
    // Sales was proved before support in the test of the stopped server. Here its only table goes
    // beyond the limit, so badges comes first.
    EXPECT_EQ(passed(), "badges") << "nobody waits for the slow tables of others";
    stops_early = false;
    server_stop = {};
    check();
    // Orders counts as tried although its rule cannot be worked out. A read then fails at the
    // limit and not at the check, and the next start does not try it again.
    EXPECT_EQ(passed(), "badges orders");
    EXPECT_THAT(read("SELECT * FROM orders"), HasSubstr("larger than 32 MB")) << "the table is open";
    open();
    EXPECT_EQ(owed(), "");
}

// For SQL the key 7.0 is the badge 7, for the leak probes it is another.
TEST_F(FirstChecksOfAnUpgrade, CloseAPolicyThatLeaks) {
    // Column k has no type on purpose: SQLite would turn 7.0 back into 7 in an INTEGER column. The
    // policy has to be approved while k is still 7.
    earlier.execute(
        "CREATE TABLE keys(k); INSERT INTO keys VALUES(7);"
        "INSERT INTO _tavro_tables(name,kind) VALUES('keys','table')");
    earlier.activate("sales", "Sales", R"({"scopes": {"keys": {"key": "id", "from": "SELECT k FROM main.keys"}},
        "tables": {"badges": {"scope": "keys", "bind": "id", "columns": {"id": "allow"}}}})");
    earlier.execute("UPDATE keys SET k=7.0");
    forget_checks();
    // A failed check stays owed. At the second start the table is again first being checked and
    // then closed.
    for (int start = 0; start < 2; ++start) {
        open();
        EXPECT_THAT(read("SELECT * FROM badges"), HasSubstr("being checked"));
        check();
        EXPECT_THAT(read("SELECT * FROM badges"), HasSubstr("not available"));
    }
    // With the key mended, the next check opens the table without a new approval.
    earlier.execute("UPDATE keys SET k=7");
    open();
    check();
    EXPECT_EQ(read("SELECT * FROM badges"), "");
}

}  // namespace
}  // namespace tavro
