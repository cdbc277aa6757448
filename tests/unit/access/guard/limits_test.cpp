/*
 * Runs statements that would exhaust the stack, the memory, the time or the size of an answer, and
 * checks the error that ends each of them. The helpers at the top write the SQL, mostly as short
 * expressions that SQLite expands when it runs them. The fixture then sends it down one of two
 * paths: read() and refusal() go through the guard as a person, while limited() sets the limits
 * directly on a reader and can choose the time. Several tests also run something just below a
 * bound, or the server's own work, which must still succeed.
 */
#include "db/limits.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <future>

#include "base/text.h"
#include "base/thread.h"
#include "base/thread_time.h"
#include "guard/agent_write.h"
#include "guard/read.h"
#include "guarded_space.h"
#include "support/full_memory.h"

namespace tavro {
namespace {

using namespace std::chrono_literals;
using test::error_of;
using testing::HasSubstr;

// Zero or fewer times give an empty text.
std::string repeated(std::string_view text, int times) {
    std::string all;
    for (int i = 0; i < times; ++i) all += text;
    return all;
}

// WITH clauses of which each reads the one before it, called "@" in the body.
std::string chain(int length, const std::string& body) {
    // For example, chain(2, "SELECT * FROM @") gives c0 from people, c1 AS (SELECT * FROM c0), c2
    // AS (SELECT * FROM c1) and ends with SELECT * FROM c2. Every "@" in the body is replaced, so
    // a body may read its predecessor more than once.
    std::string sql = "WITH c0 AS (SELECT id AS x FROM people)";
    for (int i = 1; i <= length; ++i)
        sql += fmt::format(", c{} AS ({})", i, replace_all(body, "@", fmt::format("c{}", i - 1)));
    return fmt::format("{} SELECT * FROM c{}", sql, length);
}

// A text of that many times one character.
std::string run_of(std::string_view character, int length) {
    // `character` is an SQL expression and needs its own quotes, as in "'a'" or "char(1)". SQLite
    // builds the text while it runs, so the statement itself stays short.
    return fmt::format("printf('%.*c',{},{})", length, character);
}

// The table n with the numbers from 1 on; without an end when none is given.
std::string counting(int last = -1) {
    // SQLite takes LIMIT -1 as no limit, so without `last` something else has to end the
    // statement. The text ends after the WITH clause, and a caller can add further clauses with a
    // comma.
    return fmt::format("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n LIMIT {}) ", last);
}

struct SqlLimits : testing::Test {
    test::GuardedSpace space;
    const Person ana = test::person({"read", "write"});

    Json read(const std::string& sql) { return sql_guard_read({space.store, ana}, sql, Json::array(), 5000); }
    // Empty when the statement succeeds.
    std::string refusal(const std::string& sql) {
        return error_of([&] { read(sql); });
    }
    // With time enough for a machine under load.
    std::string limited(const std::string& sql, std::chrono::milliseconds time = 100s) {
        // This path skips the guard, so errors begin with "database: " where refusal() may word
        // them differently.
        auto db = store_reader(space.store);
        return error_of([&] { db::within_limits(*db, time, [&] { db->run(sql); }); });
    }
};

TEST_F(SqlLimits, NoNestingOverflowsTheStack) {
    const auto sum = repeated("+1", 900);
    // 900 additions stay below SQLite's limit of 1,000 on the depth of one expression. The cases
    // below nest such sums in clauses or BETWEENs, so that only the total is too deep.
    const std::vector<std::string> cases = {
        repeated("SELECT*FROM(", 22'000) + "SELECT 1" + repeated(")", 22'000),
        chain(600, "SELECT * FROM @"),
        // SQLite's own limit on the depth of expressions misses these.
        "SELECT 1" + repeated(" COLLATE binary", 200'000),
        "SELECT " + repeated("(1 BETWEEN ", 400) + "1" + repeated(sum + " AND 2)", 400),
        chain(450, "SELECT (SELECT x FROM @)" + sum + " AS x"),
        chain(450, "SELECT x" + sum + " AS x FROM @"),
        chain(100, "SELECT * FROM @" + repeated(" UNION SELECT 1", 490)),
        "WITH unused AS (SELECT 1) SELECT count(*) FROM (VALUES (1)" + repeated(",(1)", 300'000) + ")",
    };
    for (const auto& sql : cases)
        EXPECT_EQ(limited(sql), "database: the statement is nested too deeply") << sql.substr(0, 100);
    EXPECT_EQ(refusal(cases[0]), "Invalid SQL: the statement is nested too deeply");
    // Nesting below the bound still works: 200 clauses each add 1 to the first person's id 1,
    // which makes 201, and 1 with 900 additions makes 901.
    EXPECT_EQ(read(chain(200, "SELECT x+1 AS x FROM @"))["rows"][0][0], 201);
    EXPECT_EQ(read("SELECT 1" + sum)["rows"][0][0], 901);
}

// JSONB of that many arrays, or objects with the one key "a", each inside the one before.
std::string nested_jsonb(int depth, bool objects) {
    // Each level states the size of all that is inside it. An array takes 5 bytes, so level 3
    // holds 5*3-5 = 10. An object takes 7 with its key, so level 3 holds 7*3-7 = 14. Level 1 is
    // empty, and the descending order puts the outermost level first.
    const auto level = objects ? "iif(i>1, printf('EC%08X1761', 7*i-7), 'EC00000000')" : "printf('EB%08X', 5*i-5)";
    return fmt::format("({}SELECT unhex(group_concat({}, '' ORDER BY i DESC)) FROM n)", counting(depth), level);
}

TEST_F(SqlLimits, NoJsonOverflowsTheStack) {
    const auto uses = [](int depth) -> std::vector<std::string> {
        const auto arrays = nested_jsonb(depth, false), objects = nested_jsonb(depth, true);
        // One step fewer than the depth, since the outermost level is "$" itself: three nested
        // arrays are reached to the innermost by "$[0][0]".
        const auto indexes = repeated("[0]", depth - 1), keys = repeated(".a", depth - 1);
        return {fmt::format("json({})", arrays),
                fmt::format("json_array({})", objects),
                fmt::format("json_pretty({}, '')", arrays),
                fmt::format("jsonb_extract({}, '${}')", arrays, indexes),
                fmt::format("jsonb_extract({}, '${}')", objects, keys),
                fmt::format("jsonb_set('{{}}', '${}', 1)", keys),
                fmt::format("jsonb_patch('{{}}', {})", objects),
                fmt::format("jsonb_patch({0}, {0})", objects)};
    };
    // Either message will do, as the functions differ in how they turn down JSON that is too deep.
    // What counts is that an error comes back and the process lives on.
    for (const auto& use : uses(200'000))
        EXPECT_THAT(limited("SELECT " + use),
                    testing::AnyOf("database: malformed JSON", "database: JSON cannot hold BLOB values"))
            << use.substr(0, 30);
    // As deep as SQLite parses a text.
    for (const auto& use : uses(1000)) EXPECT_EQ(limited("SELECT " + use), "") << use.substr(0, 30);
}

// The server's own statements compile stored views too, without the limits of a query.
TEST_F(SqlLimits, StoredViewsAreBoundedForEveryStatement) {
    // Storing the views succeeds; their depth matters only once a statement names one. In
    // `doubling` each clause uses the column before it twice, so written out in full the last
    // would have 2^40 terms.
    with_writer(space.store, "setup", [](db::Connection& db) {
        db.run("CREATE VIEW v0 AS SELECT 1 AS x");
        for (int i = 1; i <= 600; ++i) db.run(fmt::format("CREATE VIEW v{} AS SELECT * FROM v{}", i, i - 1));
        db.run("CREATE VIEW doubling AS " + chain(40, "SELECT x+x AS x FROM @"));
    });
    // A plain reader without within_limits, so the bounds met below are not those of limited().
    auto db = store_reader(space.store);
    EXPECT_THAT(error_of([&] { db->run("PRAGMA table_info(v600)"); }), HasSubstr("nested too deeply"));
    EXPECT_THAT(error_of([&] { db->prepare("SELECT * FROM doubling"); }), HasSubstr("the statement is too large"));
    EXPECT_EQ(db->count("SELECT x FROM v100"), 1);
}

TEST_F(SqlLimits, AValueHasAtMost32MB) {
    // Each row doubles the text before it, so 25 doublings reach 2^25 = 33,554,432 bytes, which is
    // 32 MB.
    const std::string doubling = "WITH RECURSIVE n(s) AS (SELECT 'x' UNION ALL SELECT s||s FROM n) ";
    const std::string too_large = "refused: a value or a row in the statement is larger than 32 MB";
    // On a slow machine the doubling can take as long as a query may, so it is given more time.
    EXPECT_THAT(limited(doubling + "SELECT max(length(s)) FROM n"), HasSubstr("larger than 32 MB"));
    EXPECT_EQ(refusal("SELECT zeroblob(40000000) || ''"), too_large);
    // A write has to be refused with the same words as a read.
    EXPECT_EQ(error_of([&] {
                  sql_execute({space.store, ana}, doubling + "INSERT INTO notes SELECT max(s) FROM n", Json::array());
              }),
              too_large);
    // The same connections serve the server's own work afterwards.
    const std::string large = "SELECT length(zeroblob(40000000) || '')+1";
    // length() stops at the first zero character, so the text of 40,000,000 zeros counts as 0 and
    // the result is 1. That it comes back at all shows that the limit was lifted from the
    // connection.
    EXPECT_EQ(store_reader(space.store)->count(large), 1);
    EXPECT_EQ(with_writer(space.store, "setup", [&](db::Connection& db) { return db.count(large); }), 1);
}

// Sorting by -i reverses the order in which the rows arise, so all of them, a million bytes each,
// must be held before the first can be returned.
std::string sort_of(int megabytes) { return counting(megabytes) + "SELECT i, zeroblob(1000000) FROM n ORDER BY -i"; }

TEST_F(SqlLimits, StatementsFromOutsideShareOneGigabyte) {
    // Each value stays below 32 MB, but 200 of them make one row of about 4 GB. Adding the id
    // makes the values depend on the row.
    const std::string wide = "SELECT 1" + repeated(", zeroblob(20000000+id) || ''", 200) + " FROM people";
    EXPECT_THAT(limited(wide),
                HasSubstr("needs too much memory (all that you run at one time may hold at most 768 MB)"));

    const std::string median = counting(3'000'000) + "SELECT median(i) FROM n";
    {
        // Lasts until the closing brace. Inside, a sort of 40 MB is refused while one of 8 MB
        // still fits; after it, the same 40 MB succeed.
        const test::FullMemory full(1 << 20);
        EXPECT_THAT(refusal(sort_of(40)), testing::StartsWith("refused: the statements of others hold most of the"));
        EXPECT_THAT(limited(median), HasSubstr("try again in a moment"));
        EXPECT_EQ(refusal(sort_of(8)), "");
        // The server's own work, on a thread without an account.
        Thread([&] {
            auto db = store_reader(space.store);
            EXPECT_EQ(error_of([&] { db->run(sort_of(40)); }), "");
        }).join();
    }
    EXPECT_EQ(refusal(sort_of(40)), "");
}

TEST_F(SqlLimits, WhoeverTakesAllTheMemoryLeavesOthersTheirs) {
    std::promise<void> taken, released;
    // The thread keeps its account until `released` is set, so the memory stays taken during the
    // checks. Waiting for `taken` makes sure that they do not start too early.
    const Thread greedy([&] {
        const db::WorkFor ana("ana@example.com");
        db::MemoryAccount first;
        // Takes 8 MB at a time until it is refused, so the person's share is used up whatever its
        // size.
        while (first.take(8 << 20)) {
        }
        taken.set_value();
        released.get_future().wait();
    });
    taken.get_future().wait();
    const auto refusal_of = [&](const std::string& person) {
        const db::WorkFor work(person);
        return refusal(sort_of(150));
    };
    // Both run the same sort of 150 MB, so only the name decides. EXPECT lets the test go on after
    // a failure; leaving it here would skip the release that the thread waits for.
    EXPECT_THAT(refusal_of("ana@example.com"), HasSubstr("or run fewer statements at once"));
    EXPECT_EQ(refusal_of("ben@example.com"), "");
    released.set_value();
}

TEST_F(SqlLimits, AnAnswerStopsAt6MB) {
    // A control character is written as six.
    const Json answer = read(counting() + "SELECT i" + repeated(", " + run_of("char(1)", 1000), 100) + " FROM n");
    EXPECT_TRUE(answer["truncated"]);
    // A row has 100 texts of 1,000 characters at six bytes each, about 600,000 bytes. Nine rows
    // come to some 5.4 MB, and a tenth would pass 6 MB.
    EXPECT_THAT(json_text(answer).size(), testing::AllOf(testing::Gt(5'000'000u), testing::Le(6'000'000u)));
    EXPECT_THAT(answer["note"].get<std::string>(), HasSubstr(fmt::format("at {} rows", answer["rows"].size())));
}

TEST_F(SqlLimits, AnErrorQuotesOnlyTheStartOfALargeValue) {
    // The path lacks its "$", so SQLite's error quotes it, and it is a million characters long.
    const auto error = refusal(fmt::format("SELECT json_extract('1', {})", run_of("'a'", 1'000'000)));
    EXPECT_THAT(error, testing::AllOf(HasSubstr("bad JSON path"), testing::EndsWith("aaa…")));
    EXPECT_LT(error.size(), 3000u);
}

TEST_F(SqlLimits, TheTimeLimitHoldsWhileManyConditionsArePlanned) {
    // In groups, since one expression may be only 1,000 deep.
    const std::string group = "(1" + repeated(" AND id>1", 400) + ")";
    std::string columns = "id", sources = "people", constants = "1";
    for (int column = 0; column < 1900; ++column) columns += fmt::format(", id AS c{}", column);
    for (int source = 0; source < 60; ++source) {
        sources += fmt::format(", w AS s{}", source);
        // Writes five groups of 380 comparisons for each source: column 0 opens the first with "
        // AND (", column 379 closes it, and column 380 opens the next. With 60 sources that makes
        // 114,000 conditions to plan.
        for (int column = 0; column < 1900; ++column)
            constants += fmt::format("{}s{}.c{}=1{}", column % 380 ? " AND " : " AND (", source, column,
                                     column % 380 == 379 ? ")" : "");
    }
    const std::vector<std::string> cases = {
        "SELECT 1 FROM people WHERE 1" + repeated(" AND " + group, 500),
        fmt::format("WITH w AS MATERIALIZED (SELECT {} FROM people) SELECT 1 FROM {} WHERE {}", columns, sources,
                    constants),
    };
    for (const auto& sql : cases) {
        const auto computed = thread_time();
        // Where others keep the processors busy, the statement may wait for 9 s, but not compute for longer than 3 s.
        EXPECT_THAT(limited(sql, 3s), testing::MatchesRegex("database: interrupted after (3|9) s"))
            << sql.substr(0, 60);
        // Measures the time that this thread computed, not the time that passed, so a busy machine
        // does not fail the test. The 2 s above the limit leave room for the steps between two
        // checks of the time.
        EXPECT_LT(thread_time() - computed, 5s) << sql.substr(0, 60);
    }
}

TEST_F(SqlLimits, TheTimeLimitHoldsInsideLongSteps) {
    // The needle's last letter does not occur in the text, so a search compares long runs of "a"
    // at one position after another. All that happens within one function call, where a check
    // between SQLite's steps would come too late.
    const auto many = run_of("'a'", 20'000'000), needle = run_of("'a'", 2'000'000) + "||'b'";
    // Four million letters become "1,", which with the brackets and the last 1 gives an array of
    // 4,000,001 numbers.
    const auto list = fmt::format("'['||replace({},'a','1,')||'1]'", run_of("'a'", 4'000'000));
    std::string names = "WITH c AS (SELECT 1)";
    // These clauses are not used by the statement, so the time goes into reading their names and
    // not into running anything.
    for (int i = 0; i < 300'000; ++i) names += fmt::format(",c{} AS(SELECT 1)", i);
    const std::vector<std::string> cases = {
        fmt::format("SELECT instr({}, {})", many, needle),
        fmt::format("SELECT replace({}, {}, '')", many, needle),
        fmt::format("SELECT {} LIKE '%'||{}||'b'", many, run_of("'a'", 40'000)),
        fmt::format("SELECT {} GLOB '*['||{}||']'", many, run_of("'b'", 40'000)),
        fmt::format("SELECT ltrim({}, {}||'a')", many, run_of("'b'", 1'000'000)),
        fmt::format("SELECT rtrim({}, {}||'a')", many, run_of("'b'", 1'000'000)),
        fmt::format("SELECT unhex({}, {}||'z')", run_of("'z'", 20'000'000), run_of("'y'", 1'000'000)),
        fmt::format("SELECT printf(replace({},'a','%.20000000g'))", run_of("'a'", 1'000'000)),
        fmt::format("SELECT json_extract({}{})", list, repeated(",'$[#-1]'", 990)),
        counting(200'000) + ", o(j) AS (SELECT json_group_object(i,1) FROM n) SELECT json_patch(j,j) FROM o",
        counting() + "SELECT max(length(randomblob(20000000+i))) FROM n",
        counting() + fmt::format("SELECT max({}+i) FROM n", run_of("' '", 30'000'000)),
        counting() + fmt::format("SELECT max(norm(i||{}||{})) FROM n", run_of("char(769)", 900'000),
                                 run_of("char(790)", 900'000)),
        names + " SELECT 1",
    };
    for (const auto& sql : cases) {
        const auto computed = thread_time();
        // The limit of 300 ms is reported as 0.3 s, or as 0.9 s, three times as much, when the
        // thread had to wait for a processor.
        EXPECT_THAT(limited(sql, 300ms), testing::MatchesRegex("database: interrupted after 0.[39] s"))
            << sql.substr(0, 120);
        EXPECT_LT(thread_time() - computed, 5s) << sql.substr(0, 120);
    }
}

}  // namespace
}  // namespace tavro
