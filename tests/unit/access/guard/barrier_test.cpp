/*
 * Asks the same SQL of workspaces that differ only in rows the caller may not see, and requires
 * the same answer, error text included. Member builds such a workspace: it stores the deals, joins
 * the person to a team and sets the policies that the Binding asks for. The parameterized tests
 * combine query shapes, failing conditions and comparisons through query(), and run once for each
 * Binding. Where speed is the question, Member::scanned counts the steps of full scans instead,
 * which tells whether a condition reached an index.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <array>

#include "base/text.h"
#include "guard/read.h"
#include "policy/caller_reader.h"
#include "support/policy_space.h"

// Which of a caller's conditions get into the views of their access policy.
namespace tavro {
namespace {

// The ids are odd, which leaves the even ones for rows that must stay hidden. Each code here is a
// JSON path or NULL and each amount is NULL or has an absolute value, so the conditions in
// kFailing raise no error on these rows.
constexpr std::string_view kTables = R"sql(
CREATE TABLE deals(id INTEGER PRIMARY KEY, code TEXT, amount INTEGER, name TEXT, secret TEXT, region TEXT);
CREATE INDEX deals_code ON deals(code);
CREATE INDEX deals_amount ON deals(amount);
CREATE INDEX deals_name ON deals(name);
INSERT INTO _tavro_tables(name,kind) VALUES('deals','table');
INSERT INTO deals VALUES(1,'$.a',10,'Ada','s1','north'),(3,'$.c',30,'Cleo','s3','north'),(5,NULL,NULL,NULL,NULL,'north'),
    (7,'$.g',-70,'Gus','s7','west');
)sql";

// Their code is no JSON path, and their amount has no absolute value.
constexpr std::string_view kHiddenRows = R"sql(
INSERT INTO deals VALUES(2,'hidden',-9223372036854775808,'Bo','s2','south'),(4,'hidden too',-9223372036854775808,'Ada','s4',NULL);
)sql";

// The ways in which policies can apply to the caller. The values index the names in PrintTo, so
// both lists must keep the same order.
enum class Binding { one_team, joining_team, two_teams, team_and_client };

// GoogleTest finds this function by the argument's type and prints the name when a parameterized
// test fails.
void PrintTo(Binding binding, std::ostream* out) {
    *out << std::array{"OneTeam", "JoiningTeam", "TwoTeams", "TeamAndClient"}[static_cast<int>(binding)];
}

// The correlated subquery makes SQLite test the caller's conditions first, if they get in. The other one even becomes a
// join, which comes after the caller's own.
std::string team_policy(std::string_view region, Binding binding = Binding::one_team) {
    // Neither secret nor region is listed, although the row condition tests region. The name comes
    // out only through a mask.
    const Json columns = {{"id", "allow"}, {"code", "allow"}, {"amount", "allow"}, {"name", {{"mask", "initial"}}}};
    const auto rows =
        binding == Binding::joining_team
            ? "EXISTS (SELECT 1 FROM main.owners o WHERE o.region = t.region)"
            : fmt::format("EXISTS (SELECT 1 FROM main.badges WHERE code <> '' AND t.region = '{}' LIMIT 1)", region);
    return json_text({{"tables", {{"deals", {{"rows", rows}, {"columns", columns}}}}}});
}

struct Member {
    test::PolicySpace space;
    Person person = test::person({"read"});

    // `more_rows` is SQL that is appended to kTables, so two members with the same binding differ
    // in nothing but those rows. An empty text adds none.
    Member(Binding binding, std::string_view more_rows) {
        with_writer(space.store, "setup",
                    [&](db::Connection& db) { db.batch(std::string(kTables).append(more_rows)); });
        space.join_team("Sales", person.email);
        space.policy("sales", "team", "Sales", team_policy("north", binding));
        if (binding == Binding::two_teams) {
            // The second policy covers the region west, which only row 7 of kTables has.
            space.join_team("Support", person.email);
            space.policy("support", "team", "Support", team_policy("west"));
        } else if (binding == Binding::team_and_client) {
            // The client has to be set before read() or scanned() is called, since both hand over
            // `person` as it is then. The client's policy masks the name too, but states no
            // condition on rows.
            person.client = "chat";
            space.policy("chat", "client", "chat", R"({"tables":{"deals":{"columns":{"name":{"mask":"initial"}}}}})");
        }
    }

    std::string read(const std::string& sql) {
        // A statement with a "?" gets the value 2, the id of a hidden row; others get no
        // parameters.
        const Json parameters = sql.find('?') == sql.npos ? Json::array() : Json::array({2});
        std::string rows;
        const auto error = test::error_of([&] {
            rows = json_text(sql_guard_read({space.store, person}, sql, parameters, 100)["rows"]);
        });
        // A throw skips the assignment to `rows`, so after an error only its text is left. Joined,
        // the two let a test compare refusals in the same way as answers.
        return error + rows;
    }

    // How many rows the statement stepped through for want of an index.
    int scanned(const std::string& sql) {
        // Nothing is bound here, so SQLite takes a "?" as NULL. The statement has to run to its
        // end, since the counter grows as it steps.
        auto reader = caller_reader({space.store, person});
        auto statement = reader.db->prepare(sql);
        while (statement.step()) {
        }
        // The counter belongs to the whole statement, its subqueries and the policy's own
        // condition included, so 0 means that no part of it took a step of a full scan.
        return sqlite3_stmt_status(statement.handle(), SQLITE_STMTSTATUS_FULLSCAN_STEP, 0);
    }
};

struct PolicyBarrier : testing::TestWithParam<Binding> {};

// "@" is the table's alias.
const std::vector<std::string> kComparisons = {"1",
                                               "@.id = 2",
                                               "@.id = ?",
                                               "3 >= @.id",
                                               "@.id IN (2)",
                                               "@.id IN (1,2,'3',NULL)",
                                               "@.id BETWEEN 2 AND 4",
                                               "@.code = 'hidden'",
                                               "@.code > 'a'",
                                               "@.code IS NULL",
                                               "@.code IS 'hidden'",
                                               "@.amount < -1",
                                               "@.amount = '10'",
                                               "@.id = 2 OR @.id = 3",
                                               "@.name = 'Ada'",
                                               "@.name > 'B'",
                                               "@.secret = 's2'",
                                               "@.region = 'south'"};

// Apart from the plain "1", each can raise an error on a hidden row but not on a shown one, so an
// error would betray the row. abs(-9223372036854775808) overflows, since 64 bits hold no such
// positive number, and json_extract refuses the path 'hidden'. The ESCAPE case takes one character
// of the code for an odd id ("$" for row 1) but two for an even one ("hi" for row 2), and LIKE
// accepts only one.
const std::vector<std::string> kFailing = {
    "1",
    "abs(@.amount) > 0",
    "json_extract('{}', @.code) IS NULL",
    "@.id = abs(@.amount)",
    "@.id IN (1, abs(@.amount))",
    "@.id BETWEEN 0 AND abs(@.amount)",
    "@.id IN (SELECT abs(@.amount))",
    "@.amount < -abs(@.amount)",
    "'x' LIKE 'x' ESCAPE substr(@.code, 1, 1 + (@.id % 2 = 0))",
    "(@.id, 1) > (abs(@.amount), 1)",
    "@.id = 2 AND @.code <> @.amount AND @.amount = abs(@.id * 0 - 9223372036854775807 - 1)"};

// Each shape has a source called d, because query() writes the condition for that alias. The outer
// joins are here because a condition that is tested before the join, instead of after it, changes
// which rows are filled up with NULL.
const std::vector<std::string> kShapes = {
    "SELECT d.* FROM {deals} d WHERE {condition} ORDER BY 1",
    "SELECT count(*) FROM (SELECT * FROM {deals}) d WHERE {condition}",
    "SELECT d.id FROM {deals} d GROUP BY d.id, d.code, d.amount, d.name HAVING {condition} ORDER BY 1",
    "SELECT e.id, d.id FROM {deals} e JOIN {deals} d ON d.id = e.id WHERE e.id = 3 AND {condition} ORDER BY 1, 2",
    "SELECT e.id, d.id FROM {deals} e LEFT JOIN {deals} d ON {condition} ORDER BY 1, 2",
    "SELECT e.id, d.id FROM {deals} e LEFT JOIN {deals} d ON d.id = e.id + 2 WHERE {condition} ORDER BY 1, 2",
    "SELECT e.id, d.id FROM {deals} d LEFT JOIN {deals} e ON {condition} ORDER BY 1, 2",
    "SELECT e.id, d.id FROM {deals} d RIGHT JOIN {deals} e ON {condition} ORDER BY 1, 2",
    "SELECT e.id, d.id FROM {deals} d FULL JOIN {deals} e ON d.id = e.id + 2 WHERE {condition} ORDER BY 1, 2",
    // Here the view merges into the query, if the condition stands where it only meets rows that are left.
    "SELECT d.id, {condition} FROM {deals} d WHERE d.id <> 3 ORDER BY d.id DESC LIMIT 2",
    "SELECT d.id FROM {deals} d WHERE d.id < 9 ORDER BY {condition}, d.id",
    "SELECT count(*), max({condition}) FROM {deals} d WHERE d.id < 9 GROUP BY {condition}",
    "SELECT DISTINCT {condition}, row_number() OVER (ORDER BY d.id) FROM {deals} d WHERE d.amount < 99",
    "SELECT e.id, (SELECT {condition} FROM {deals} d WHERE d.id = e.id) FROM {deals} e ORDER BY e.id",
    "SELECT e.id, d.id FROM {deals} e JOIN {deals} d ON d.id = e.id + 2 WHERE e.id < 9 ORDER BY {condition}, 1",
    "SELECT e.id FROM {deals} e JOIN (SELECT * FROM {deals} d WHERE {condition}) d ON d.id >= e.id ORDER BY 1, d.id",
    "SELECT e.id FROM {deals} e WHERE e.id IN (SELECT d.id FROM {deals} d WHERE {condition}) ORDER BY 1",
    "SELECT e.id FROM {deals} e WHERE EXISTS (SELECT 1 FROM {deals} d WHERE d.id = e.id AND {condition}) ORDER BY 1",
    "SELECT e.id FROM {deals} e WHERE e.id IN (SELECT d.id FROM badges b WHERE {condition}) ORDER BY 1",
    "SELECT d.id, j.value FROM {deals} d, json_each(iif({condition}, '[1]', '[2]'), d.code) j ORDER BY 1",
    "SELECT d.id FROM {deals} d LEFT JOIN json_each j ON j.json = '{}' AND j.root = d.code WHERE {condition} ORDER BY 1",
    "SELECT d.id FROM (SELECT * FROM {deals} UNION ALL SELECT * FROM {deals}) d WHERE {condition} ORDER BY 1",
    // The clause fails wherever it is computed.
    "WITH w AS MATERIALIZED (SELECT id, abs(id * 0 - 9223372036854775807 - 1) FROM {deals} WHERE id = 1) "
    "SELECT d.id FROM {deals} d WHERE d.id = 2 AND d.id NOT IN (SELECT id FROM w) AND {condition}",
};

std::string query(const std::string& shape, const std::string& condition, const std::string& table) {
    // The innermost call works on the condition alone: "@.id = 2" becomes "d.id = 2" before it
    // enters the shape. The table comes last and may be a whole subquery in parentheses.
    return replace_all(replace_all(shape, "{condition}", replace_all(condition, "@", "d")), "{deals}", table);
}

TEST_P(PolicyBarrier, HiddenRowsChangeNoAnswer) {
    Member with(GetParam(), kHiddenRows), without(GetParam(), "");
    // Shows that the policy is in force: row 2 is stored in `with`, yet only row 1 comes back.
    ASSERT_EQ(with.read("SELECT id, code FROM deals WHERE id IN (1,2)"), R"([[1,"$.a"]])");
    for (const auto& shape : kShapes) {
        for (const auto& comparison : kComparisons) {
            for (const auto& failing : kFailing) {
                // The parentheses keep a comparison with OR whole. Without them, "abs(d.amount) >
                // 0 AND d.id = 2 OR d.id = 3" would let row 3 in whatever the failing condition
                // says.
                const auto sql = query(shape, fmt::format("{} AND ({})", failing, comparison), "deals");
                // An error on one side only is a difference too. ASSERT stops at the first one,
                // where EXPECT could print thousands.
                ASSERT_EQ(with.read(sql), without.read(sql)) << sql;
            }
        }
    }
}

// No condition gets past a real limit, so that form of the query tells the right answer.
TEST_P(PolicyBarrier, ComparisonsKeepTheirMeaning) {
    Member member(GetParam(), kHiddenRows);
    for (const auto& shape : kShapes) {
        for (const auto& comparison : kComparisons) {
            const auto sql = query(shape, comparison, "deals");
            // The table has six rows, so LIMIT 99 cuts nothing off. Both sides hold the same text
            // around the condition, so an OR in it binds alike in both.
            EXPECT_EQ(member.read(sql), member.read(query(shape, comparison, "(SELECT * FROM deals LIMIT 99)"))) << sql;
        }
    }
}

TEST_P(PolicyBarrier, ComparisonsOfUnmaskedColumnsUseAnIndex) {
    Member member(GetParam(), kHiddenRows);
    const auto scanned = [&](const std::string& condition) {
        return member.scanned("SELECT * FROM deals WHERE " + condition);
    };
    // These must be answered from an index even beside a function or with a subquery: "abs(amount)
    // > 0 AND id = 2" can look up id 2 first and compute abs() for what is left.
    for (const auto* condition :
         {"id = ?", "2 = id", "id IN (2, ?)", "amount BETWEEN -9 AND 9", "code > 'h'", "code IS 'hidden'",
          "abs(amount) > 0 AND id = 2", "id = 1 OR id = 7", "id IN (SELECT 2)",
          "id IN (SELECT amount FROM deals WHERE id = 3)", "code > date('now', '-7 days')"})
        EXPECT_EQ(scanned(condition), 0) << condition;
    // The index on name orders the stored names, not the masked ones that the caller compares, and
    // abs() is a function that can fail. These cases also prove that the counter rises when a
    // table is scanned.
    for (const auto* condition : {"name = 'Bo'", "id = abs(2)", "id IN (SELECT abs(2))"})
        EXPECT_GT(scanned(condition), 0) << condition;
    // The order, the minimum and the join take an index too.
    EXPECT_LE(member.scanned("SELECT * FROM deals ORDER BY id LIMIT 1"), 1);
    EXPECT_LE(member.scanned("SELECT min(id) FROM deals"), 1);
    // Row 1 meets each of these conditions, for instance (1, 10) > (0, 5), so a walk in the order
    // of id can stop there. A plan that first collects and sorts the rows would take more steps.
    for (const auto* condition :
         {"lower(code) <> 'x'", "code LIKE '$%'", "(id, amount) > (0, 5)", "id >= (SELECT min(id) FROM deals)",
          "EXISTS (SELECT 1 FROM deals e WHERE e.id = deals.id)", "strftime('%Y', code) IS NULL"})
        EXPECT_LE(member.scanned(fmt::format("SELECT * FROM deals WHERE {} ORDER BY id LIMIT 1", condition)), 1)
            << condition;
    // Row 1 has the amount 10, and no deal has that id. The answer is empty, but a scan of d in
    // search of it would still be counted.
    EXPECT_EQ(member.scanned("SELECT d.name FROM deals e JOIN deals d ON d.id = e.amount WHERE e.id = 1"), 0);
}

// The policy's condition fails on none of the stored rows, but it would on the value that the caller names.
TEST(PolicyBarrierValues, NeverReachThePolicysOwnCondition) {
    Member member(Binding::one_team, "INSERT INTO deals(id,amount,region) VALUES(2,90000,'south');");
    // The constructor joined the earlier address to Sales. With a new one, set before join_team
    // and the reads, the person falls under the policy of "Small deals".
    member.person.email = "bo@example.com";
    member.space.join_team("Small deals", member.person.email);
    member.space.policy("small", "team", "Small deals",
                        R"({"tables":{"deals":{"rows":"region = 'north' OR abs(amount) < 20",
        "columns":{"id":"allow","amount":"allow"}}}})");
    // Row 2 is stored but hidden, and row 4 does not exist. If SQLite put the caller's constant
    // into the policy's abs(amount), an overflow could tell the two apart.
    for (const int id : {2, 4})
        EXPECT_EQ(member.read(fmt::format("SELECT id FROM deals WHERE id = {} AND amount = -9223372036854775808", id)),
                  "[]");
}

TEST(PolicyBarrierValues, FailNoComparisonInAHiddenRowHoweverLargeTheyAre) {
    // The code is 34,000,000 characters long, just above 32 MB (33,554,432 bytes). The placeholder
    // is the region, which decides whether the caller may see the row.
    constexpr auto kLarge = "INSERT INTO deals VALUES(8,printf('%.*c',34000000,'h'),1,'Hal','s8','{}');";
    const auto sql = "SELECT id FROM deals WHERE code <> 'a' AND amount <> 7 ORDER BY id";
    Member hidden(Binding::one_team, fmt::format(kLarge, "south"));
    // Row 5 drops out because its NULL code makes the comparison NULL, and rows 7 and 8 are in
    // other regions than north.
    EXPECT_EQ(hidden.read(sql), "[[1],[3]]");
    Member shown(Binding::one_team, fmt::format(kLarge, "north"));
    // The same row in a region that the caller sees does meet the limit, so the answer above is
    // owed to the policy and not to a limit that is missing.
    EXPECT_EQ(shown.read(sql), "refused: a value or a row in the statement is larger than 32 MB");
}

// The values are listed by hand: a new Binding is tested only once it is added here, and it needs
// a name in PrintTo.
INSTANTIATE_TEST_SUITE_P(, PolicyBarrier,
                         testing::Values(Binding::one_team, Binding::joining_team, Binding::two_teams,
                                         Binding::team_and_client));

}  // namespace
}  // namespace tavro
