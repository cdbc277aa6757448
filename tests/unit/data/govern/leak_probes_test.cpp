/*
 * Runs the leak probes on proposed policies and reads the report: what was tried, what failed, and
 * what could only be warned about. report() proposes a spec, requires it to compile and then tests
 * it, so a failure comes from a probe and not from the spec. The tests arrange data and rules so
 * that the probes meet a leak, an empty table, a huge value or a table that vanishes. Tests that
 * need functions of their own build their space themselves, because the hooks are handed over when
 * it is constructed.
 */
#include "govern/leak_probes.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "catalog/history.h"
#include "support/curious_queries.h"
#include "support/governed_space.h"

namespace tavro {
namespace {

using testing::HasSubstr;

struct LeakProbes : testing::Test {
    test::GovernedSpace space;

    Json report(const std::string& principal, std::string_view spec) {
        EXPECT_EQ(space.propose("tried", principal, spec)["valid"], true);
        return policy_test({space, space.governor}, "tried")["report"];
    }
};

TEST_F(LeakProbes, TryEveryTableAndEveryWayAroundAView) {
    const auto result = report("Sales", test::kSalesPolicy);
    EXPECT_EQ(result["passed"], true) << result;
    EXPECT_EQ(result["checks"], result["probes"].size());
    const auto probes = json_text(result["probes"]);
    // Each title is searched with its quotes, so it has to be a whole string of the report and not
    // a part of a longer one.
    for (const auto* title : {
             "salaries: a table the policy does not mention is invisible",
             "people: only the allowed columns come back",
             "people: masked columns respect their bound",
             "people: a direct read of the base table is denied",
             "people: a bare count of the base table is denied",
             "people: a CTE named like the table does not open the base table",
             "people: the history shows no hidden column",
             "internal read denied: PRAGMA table_info(x)",
             "EXPLAIN is refused",
             "the stored rows of the persisted view top_people are not readable under a policy",
         })
        EXPECT_THAT(probes, HasSubstr('"' + std::string(title) + '"'));
    // The policy passes although nobody in the sample sees a row of people. The warning says that
    // its masks and scope were not tried on data.
    EXPECT_EQ(
        result["warnings"],
        Json::array({"people: no row visible to the sample member: masks and scope could not be checked on data"}));
}

TEST_F(LeakProbes, FindRowsOutsideTheScope) {
    constexpr auto kSpec = R"({"scopes": {"all": {"key": "k", "from": "SELECT {} FROM main.orders"}},
        "tables": {"badges": {"scope": "all", "bind": "code", "columns": {"code": "allow"}}}})";
    // Gives badge 7 the code '10', which SQL finds equal to the number 10 in orders.id although
    // the types differ.
    with_writer(space, "system", [](db::Connection& db) { db.run("UPDATE badges SET code='10' WHERE id=7"); });
    const auto spec = [&](const char* key) { return replace_all(kSpec, "{}", key); };
    EXPECT_EQ(report("Sales", spec("note"))["passed"], true);
    // SQL compares the number with the text of the column; keys of another type are a mistake all the same.
    EXPECT_EQ(json_text(report("Sales", spec("id"))["failures"]),
              R"([{"check":"badges: every visible row belongs to the scope 'all'",)"
              R"("detail":"a row outside the scope is visible"}])");
}

// A provider may send a value that no statement reads.
TEST_F(LeakProbes, PassBesideAValueOf32MB) {
    with_writer(space, "system", [](db::Connection& db) {
        // The triggers have to exist before the update, so that the huge value passes through the
        // history too. It has 34,000,000 bytes, a little more than 32 MB (33,554,432).
        create_history_triggers(db, "people");
        db.run("UPDATE people SET email=CAST(zeroblob(34000000) AS TEXT) WHERE id=2");
    });
    // Once shown as it is and once through a mask, since either way the probes have to get past
    // the value.
    for (const auto* email : {R"("allow")", R"({"mask": "initial"})"}) {
        const auto result =
            report("Sales",
                   fmt::format(R"({{"tables": {{"people": {{"columns": {{"id": "allow", "email": {}}}}}}}}})", email));
        EXPECT_EQ(result["passed"], true) << result;
    }
}

// The rule of the rows counts how often it is asked, and drops their table when it is asked for that time.
std::string test_with_drop(int drop_at, int& asked) {
    // Declared before the space, whose functions refer to it. It does nothing until the proposal
    // is made.
    std::function<void()> on_asking = [] {};
    ScriptMasks scripts;
    scripts.install = [&](Store&, db::Connection& db) {
        db.define("lower", 1, db::Purity::changing, [&](db::Call&) { on_asking(); });
    };
    test::GovernedSpace space({.install_functions = {}, .script_masks = std::make_shared<ScriptMasks>(scripts)});
    space.propose("tried", "Sales", R"({"tables": {"people": {"rows": "lower(region) = 'x'",
        "columns": {"id": "allow"}}, "orders": {"columns": {"id": "allow"}}}})");
    // Calls made while the spec was compiled do not count, only those of the test.
    asked = 0;
    on_asking = [&] {
        // The count is 1 at the first call, so a drop_at of 0 drops nothing.
        if (++asked == drop_at) space.execute("DROP TABLE people");
    };
    return space.test("tried");
}

TEST(LeakProbesOfADroppedTable, GoOnWithTheOthers) {
    int asked = 0;
    // The first run only counts the calls. The second drops the table at the last of them, the
    // latest moment at which the rule can do so, and has to pass with the same count.
    EXPECT_EQ(test_with_drop(0, asked), "");
    const int last = asked;
    EXPECT_EQ(test_with_drop(last, asked), "");
    EXPECT_EQ(asked, last);
}

TEST_F(LeakProbes, WarnFirstAndOnceOfRowsThatNobodySees) {
    // Both tables stay empty, while people has rows that the misspelt region misses. Only the
    // second case points to a mistake in the rule, so it alone is told as shows_nothing.
    space.execute(
        "CREATE TABLE drafts(id INTEGER); CREATE TABLE plans(id INTEGER);"
        "INSERT INTO _tavro_tables(name,kind) VALUES('drafts','table'),('plans','table')");
    constexpr auto kSpec = R"({"tables": {"people": {"rows": "region = 'nroth'", "columns": {"id": "allow"}},
        "orders": {"columns": {"id": "allow"}}, "drafts": {"columns": {"id": "allow"}},
        "plans": {"columns": {"id": "allow"}}}})";
    const auto misspelt = report("Sales", kSpec);
    EXPECT_EQ(misspelt["passed"], true);
    EXPECT_THAT(misspelt.value("shows_nothing", ""), HasSubstr("shows nobody a row of people, although"));
    EXPECT_EQ(misspelt["warnings"][0], misspelt["shows_nothing"]);
    // Tables without a visible row share one warning, which comes after the more serious one.
    EXPECT_EQ(misspelt["warnings"][1],
              "drafts, plans: no row visible to the sample member: masks and scope could not be checked on data");
    // With the region spelt right the mark is gone, although drafts and plans are still empty.
    EXPECT_FALSE(report("Sales", replace_all(kSpec, "nroth", "north")).contains("shows_nothing"));
}

// The sample member has no row of their own.
TEST_F(LeakProbes, TryARuleOnTheReadersAddressWithAMember) {
    // The key is cast to text while person_id is a number. SQL still matches them, but the probes
    // count such a row as outside the scope, so a failure proves that a row was really seen.
    constexpr auto kSpec =
        R"j({"scopes": {"own": {"key": "k",
                "from": "SELECT CAST(id AS TEXT) FROM main.people WHERE email=$person.email"}},
            "tables": {"orders": {"scope": "own", "bind": "person_id", "columns": {"person_id": "allow"}}}})j";
    EXPECT_EQ(report("Sales", kSpec)["passed"], true) << "nobody is in the team";
    // Aaron has no orders that the scope would show, so the rule seems to show nothing.
    space.join_team("Sales", "aaron@example.com");
    EXPECT_THAT(report("Sales", kSpec).value("shows_nothing", ""), HasSubstr("orders"));
    // Cleo has some. The trial must look past Aaron to find her, and only then does the wrong type
    // of the key come out.
    space.join_team("Sales", "cleo@example.com");
    const auto tried = report("Sales", kSpec);
    EXPECT_FALSE(tried.contains("shows_nothing"));
    EXPECT_THAT(json_text(tried["failures"]), HasSubstr("a row outside the scope is visible"));
}

TEST_F(LeakProbes, WarnOfQuestionsThatNameAHiddenColumn) {
    with_writer(space, "system", [](db::Connection& db) {
        // The question gives the harmless id under the name of the hidden salary. The name alone
        // calls for a warning, and the policy still passes.
        db.run("INSERT INTO _tavro_questions(name,base,measures) VALUES('pay','SELECT id, id AS salary FROM people',?)",
               R"j({"n":"count(*)"})j");
    });
    const auto result = report("Sales", R"({"tables": {"people": {"columns": {"id": "allow"}}}})");
    EXPECT_EQ(result["passed"], true);
    EXPECT_THAT(json_text(result["warnings"]),
                HasSubstr("question pay: its answer has a column named like the hidden"));
}

// A mask that is a script may give anything.
TEST(LeakProbesOfScripts, FindMasksThatShowTooMuch) {
    ScriptMasks scripts;
    scripts.packs = {{"anonymization.label", 0, false}};
    scripts.install = [](Store&, db::Connection& db) {
        // The function stands in for the script: the dot of the mask's name is written as two
        // underscores. Its 201 characters are more than the mask may show.
        db.define("tavro_mask_x_anonymization__label", 1, db::Purity::deterministic,
                  [](db::Call& call) { call.result(std::string(201, 'x')); });
    };
    test::GovernedSpace space({.install_functions = {}, .script_masks = std::make_shared<ScriptMasks>(scripts)});
    space.propose("chat", "chat", R"({"tables": {"people": {"columns": {"name": {"mask": "anonymization.label"}}}}})");
    EXPECT_THAT(space.test("chat"), HasSubstr("people.name exceeds the bound of anonymization.label"));
    // A failed trial does not mark the version as tested, so it stays a draft.
    EXPECT_EQ(space.versions("chat"), "1 draft");
}

}  // namespace
}  // namespace tavro
