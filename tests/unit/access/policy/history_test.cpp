/*
 * Checks what history_as_seen gives a person of a table's change log once policies apply. Changes
 * reach _tavro_history directly through record() or from the triggers that create_history_triggers
 * puts on a table; a test then sets a policy and compares the answer, newest change first, with
 * lines of text. An update shows where its row passes the rule both before and after it. A row
 * that comes into view begins with an insert, which holds the allowed columns as they were at that
 * moment.
 */
#include "policy/history.h"

#include <gmock/gmock.h>

#include "catalog/history.h"
#include "support/eventually.h"
#include "support/policy_space.h"

namespace tavro {
namespace {

// One row of _tavro_history without its time and actor. For an insert or a delete the column is
// null and the whole row stands as JSON in new_value or old_value; for an update the two hold the
// values of one column.
struct Change {
    std::string_view table, key, op;
    Json column, old_value, new_value;
};

// Ana is in Sales from the start, so a policy of that team governs her as soon as a test sets one.
struct MaskedHistory : testing::Test {
    test::PolicySpace space;
    Person ana = test::person({"read"});

    MaskedHistory() { space.join_team("Sales", "ana@example.com"); }

    // Writes the log itself, so a test can record changes that the table never went through,
    // malformed ones too. All bear the same time; their order here decides the order of the
    // answer.
    void record(const std::vector<Change>& changes) {
        with_writer(space.store, "system", [&](db::Connection& db) {
            for (const auto& change : changes)
                db.run(
                    "INSERT INTO _tavro_history(at,actor,table_name,row_key,op,column_name,old,new)"
                    " VALUES('now','bo',?,?,?,?,?,?)",
                    change.table, change.key, change.op, change.column, change.old_value, change.new_value);
        });
    }

    // "row_key op column old new" of every change.
    std::string history(const std::string& table, std::int64_t limit = 50) {
        std::string lines;
        const HistoryRequest request = {.table = table, .limit = limit, .patience = test::kPatience};
        // json_text puts texts in quotes and prints nothing as null, so the expected lines tell
        // "40" from 40.
        for (const auto& change : history_as_seen({space, ana}, request).at("changes"))
            lines += change["row_key"].get<std::string>() + " " + change["op"].get<std::string>() + " " +
                     json_text(change["column"]) + " " + json_text(change["old"]) + " " + json_text(change["new"]) +
                     "\n";
        return lines;
    }
};

TEST_F(MaskedHistory, ShowsVisibleRowsAndColumnsThroughTheirMasks) {
    // Three of the eight entries survive. The update without a column name is dropped, Inf is not
    // valid JSON and leaves an insert with null, and the first entry loses salary and gone, which
    // the policy does not list.
    record({
        {"people", "[1]", "insert", nullptr, nullptr,
         R"({"id":1,"name":"Ada Byron","email":null,"salary":5000,"gone":1})"},
        {"people", "[2]", "update", "name", "Bo", "Bo Chen"},          // a row of another region
        {"people", "[9]", "delete", nullptr, R"({"id":9})", nullptr},  // its row is gone: nobody can tell whose it was
        {"people", "[1]", "update", "salary", "4000", "5000"},
        {"people", "[3]", "insert", nullptr, nullptr, R"({"name":Inf})"},
        {"people", "[3]", "update", "name", nullptr, "Cleo Diaz"},
        {"people", "[3]", "update", nullptr, "a", "b"},
        {"orders", "[10]", "update", "total", "1", "2"},
    });
    space.policy("sales", "team", "Sales", R"({"tables": {"people": {"rows": "region='north'",
        "columns": {"id": "allow", "name": {"mask": "initial"}, "email": "allow"}}}})");
    EXPECT_EQ(history("people"),
              "[3] update \"name\" null \"C.\"\n"
              "[3] insert null null null\n"
              "[1] insert null null {\"id\":\"1\",\"name\":\"A.\",\"email\":null}\n");
    // A limit of 0 counts as 1.
    EXPECT_EQ(history("people", 0), "[3] update \"name\" null \"C.\"\n");
    // The log has an entry for orders, but a table that the policy leaves out is answered like one
    // that does not exist.
    EXPECT_EQ(test::error_of([&] { history("orders"); }), "table 'orders' unknown.");

    // Pages go on where the last one ended. Whether something hidden is older shows in none.
    std::string pages;
    HistoryRequest request = {.table = "people", .limit = 1};
    // Three changes are visible, one on each page. The third is the oldest entry recorded here and
    // still comes with a before, so a fourth page follows, empty and without one, and ends the
    // loop.
    do {
        const auto answer = history_as_seen({space, ana}, request);
        request.before = answer.value("before", "");
        pages += answer["changes"].empty() ? "nothing" : answer["changes"][0]["op"].get<std::string>() + " ";
        EXPECT_EQ(json_text(answer["policy"]), R"(["sales@1"])");
    } while (!request.before.empty());
    EXPECT_EQ(pages, "update insert insert nothing");
}

TEST_F(MaskedHistory, ReadsOnWhileOthersChangedRowsThatAreHidden) {
    space.policy("sales", "team", "Sales", R"({"tables": {"people": {"rows": "region='north'",
        "columns": {"id": "allow", "name": "allow"}}}})");
    record({{"people", "[1]", "update", "name", "Ad", "Ada"}});
    // These are newer than the one visible change, so a reading that starts at the newest has to
    // pass all 25,000 of them before it finds something to show.
    record(std::vector<Change>(25'000, {"people", "[2]", "update", "name", "Bo", "Boo"}));
    EXPECT_EQ(history("people"), "[1] update \"name\" \"Ad\" \"Ada\"\n");

    // A reading that ended early says so, and the next one goes on there.
    HistoryRequest request = {.table = "people", .patience = {}};
    // Without patience the reading stops before it gets to the visible change. An empty list is
    // therefore not the end of the history; an empty before is.
    const auto first = history_as_seen({space, ana}, request);
    EXPECT_EQ(first["changes"], Json::array());
    request = {.table = "people", .before = first["before"], .patience = test::kPatience};
    EXPECT_EQ(history_as_seen({space, ana}, request)["changes"].size(), 1U);
}

TEST_F(MaskedHistory, TheRowKeyIsMaskedLikeItsColumns) {
    // The table declares email before room, but its primary key is (room, email), and the row key
    // follows the primary key.
    with_writer(space.store, "system", [](db::Connection& db) {
        db.batch(
            "CREATE TABLE seats(email TEXT, room INTEGER, row_number TEXT, PRIMARY KEY(room, email));"
            "INSERT INTO seats VALUES('ada@example.com', 4, 'x'); INSERT INTO _tavro_tables(name,kind) "
            "VALUES('seats','table');");
    });
    record({{"seats", R"([4,"ada@example.com"])", "update", "row_number", "w", "x"}});
    // Each part of the key goes through the rule of its own column: bucket(3) turns room 4 into 3,
    // email_prefix(1) leaves a@…, and an email without a rule becomes null.
    const std::vector<std::pair<std::string, std::string>> cases = {
        {R"("email": "allow", "room": "allow")", R"([4,"ada@example.com"])"},
        {R"("email": {"mask": "email_prefix", "args": [1]}, "room": "allow")", R"([4,"a@…"])"},
        {R"("room": {"mask": "bucket", "args": [3]})", "[3,null]"},
    };
    for (const auto& [columns, key] : cases) {
        space.policy(
            "sales", "team", "Sales",
            R"({"tables": {"seats": {"rows": "room > 0", "columns": {"row_number": "allow", )" + columns + "}}}}");
        EXPECT_EQ(history("seats"), key + " update \"row_number\" \"w\" \"x\"\n");
    }
}

TEST_F(MaskedHistory, KnowsTheTablesOfARuleByAnyName) {
    space.execute(
        "CREATE TABLE changes(person INTEGER); INSERT INTO changes VALUES(3);"
        "INSERT INTO _tavro_tables(name,kind) VALUES('changes','table')");
    record({{"people", "[1]", "update", "name", "A", "B"}, {"people", "[3]", "update", "name", "C", "D"}});
    // The rule looks up its rows in another table, named without main. and itself listed in the
    // policy. That table holds just person 3, so the change of row 1 is held back.
    space.policy("sales", "team", "Sales", R"({"tables": {"changes": {"columns": {"person": "allow"}},
        "people": {"rows": "id IN (SELECT person FROM changes) AND name IS NOT NULL", "columns": {"id": "allow", "name": "allow"}}}})");
    EXPECT_EQ(history("people"), "[3] update \"name\" \"C\" \"D\"\n");
}

TEST_F(MaskedHistory, OfATableWithoutAKeyGoesByRowid) {
    // A rowid shows although only amount is allowed, whereas a key column that the policy leaves
    // out gives [null]. Row 1 passes amount > 4500 with its old 4999 as well as with 5000, so its
    // change stays an update.
    record(
        {{"salaries", "[1]", "update", "amount", "4999", "5000"}, {"salaries", "[2]", "update", "amount", "1", "2"}});
    space.policy("sales", "team", "Sales",
                 R"({"tables": {"salaries": {"rows": "amount > 4500", "columns": {"amount": "allow"}}}})");
    EXPECT_EQ(history("salaries"), "[1] update \"amount\" \"4999\" \"5000\"\n");
}

// The columns that a change left alone hold what they held before it.
TEST_F(MaskedHistory, BeginsWithTheWholeRowWhereThatCameIntoView) {
    space.execute(
        "CREATE TABLE posts(id INTEGER PRIMARY KEY, status TEXT COLLATE NOCASE, text TEXT, level INTEGER, mark);"
        "INSERT INTO _tavro_tables(name,kind) VALUES('posts','table')");
    // The triggers come before the first insert, so that every version of the row is on record.
    with_writer(space, "system", [](db::Connection& db) { create_history_triggers(db, "posts"); });
    // Each string is one write. Under status='published' the row is in view after the second and
    // third, out of view after the fourth and fifth, and back from the sixth on. NOCASE lets
    // 'Published' match as well.
    for (const auto* change : {
             "INSERT INTO posts VALUES(1,'draft','a secret',5,1)",
             "UPDATE posts SET text='for all', status='Published'",
             "UPDATE posts SET text='better'",
             "UPDATE posts SET status='draft'",
             "UPDATE posts SET text='a third secret', level=15",
             // Nobody could read the row between the statements of one write.
             "UPDATE posts SET status='published'; UPDATE posts SET text='good', level=10",
             "UPDATE posts SET text='best'",
         })
        space.execute(change);
    // Replaces the policy and reads the same log again, so one series of writes is judged by
    // several rules. The rules may test level and mark, which are not allowed as columns and so
    // never show.
    const auto shown = [&](const std::string& rule) {
        space.policy(
            "sales", "team", "Sales",
            json_text(
                {{"tables",
                  {{"posts",
                    {{"rows", rule}, {"columns", {{"id", "allow"}, {"status", "allow"}, {"text", "allow"}}}}}}}}));
        return history("posts");
    };
    // The earlier stretch in view, with 'for all' and 'better', stays out. The insert holds the
    // row as the whole sixth write left it, with 'good' and not with 'a third secret', which stood
    // beside 'published' between its two statements.
    const std::string published =
        "[1] update \"text\" \"good\" \"best\"\n"
        "[1] insert null null {\"id\":\"1\",\"status\":\"published\",\"text\":\"good\"}\n";
    EXPECT_EQ(shown("t.status='published'"), published);
    EXPECT_EQ(shown("status IN (SELECT 'published' FROM main.owners) AND _rowid_=1"), published);
    // Numbers are compared as numbers: as a text, 5 comes after 10.
    EXPECT_EQ(shown("level >= 10"),
              "[1] update \"text\" \"good\" \"best\"\n"
              "[1] update \"text\" \"a third secret\" \"good\"\n"
              "[1] update \"status\" \"draft\" \"published\"\n"
              "[1] insert null null {\"id\":\"1\",\"status\":\"draft\",\"text\":\"a third secret\"}\n");
    // Where every version is seen, so is every change.
    EXPECT_THAT(shown("id=1"), testing::EndsWith("\"Published\"\n[1] insert null null "
                                                 "{\"id\":\"1\",\"status\":\"draft\",\"text\":\"a secret\"}\n"));
    // Nothing tells whether the mark was the number 1 or the text.
    space.execute("UPDATE posts SET mark='x'");
    // The version before the last write cannot be judged, and that counts as not seen. So the
    // history begins with the row as this write left it.
    EXPECT_EQ(shown("mark <> 1"), "[1] insert null null {\"id\":\"1\",\"status\":\"published\",\"text\":\"best\"}\n");

    // A row that takes the number of another one does not show that one's changes.
    space.execute(
        "UPDATE posts SET id=2; INSERT INTO posts VALUES(3,'published','new',5,1); UPDATE posts SET id=1 WHERE id=3");
    space.execute("DELETE FROM posts WHERE id=2");
    // The old row 1 became 2 and was deleted, and the row made as 3 took over its number. The
    // entries of the old row stay out, and so does the insert of the new one as 3.
    EXPECT_EQ(shown("t.status='published'"), "[1] update \"id\" \"3\" \"1\"\n");
}

// Each team shows a column of its own, so a row that passes from one to the other shows what the first one hid.
TEST_F(MaskedHistory, BeginsAnewWhereAnotherTeamShowsTheRow) {
    with_writer(space, "system", [](db::Connection& db) { create_history_triggers(db, "people"); });
    space.join_team("Support", "ana@example.com");
    // Sales shows the name of rows in the north, Support the salary of rows elsewhere. Neither
    // lists id, so the key reads [null].
    const auto policy = [&](const char* team, const char* region, const char* column) {
        const Json people = {{"rows", region}, {"columns", {{"region", "allow"}, {column, "allow"}}}};
        space.policy(team, "team", team, json_text({{"tables", {{"people", people}}}}));
    };
    policy("Sales", "region='north'", "name");
    policy("Support", "region<>'north'", "salary");
    // This write takes row 1 out of the view of Sales and into that of Support; the next one stays
    // within the latter. The new name is not told, and the insert starts over with region and
    // salary.
    space.execute("UPDATE people SET name='Ada' WHERE id=1; UPDATE people SET region='east' WHERE id=1");
    space.execute("UPDATE people SET region='west' WHERE id=1");
    EXPECT_EQ(history("people"),
              "[null] update \"region\" \"east\" \"west\"\n"
              "[null] insert null null {\"region\":\"east\",\"salary\":\"5000\"}\n");
}

// A statement fails on a value of 32 MB, and a provider may send one.
TEST_F(MaskedHistory, IsToldBesideAValueThatNoAnswerHolds) {
    with_writer(space.store, "system", [](db::Connection& db) {
        create_history_triggers(db, "people");
        db.batch(
            "UPDATE people SET email=CAST(zeroblob(34000000) AS TEXT) WHERE id=2; UPDATE people SET name='Ada' WHERE id=1;"
            "UPDATE people SET region='east' WHERE id=2; DELETE FROM people WHERE id=3");
    });
    // Stands in the answer in place of a value that is too large, so that the change around it can
    // still be told.
    const std::string large = "\"<more than 4000000 octets>\"";
    EXPECT_THAT(history("people"), testing::HasSubstr("[2] update \"email\" \"bo@example.com\" " + large));
    // The email of row 2 was already large when its region turned east, so the insert that brings
    // the row into view carries the notice too.
    space.policy("sales", "team", "Sales", R"({"tables": {"people": {"rows": "region='east'",
        "columns": {"name": "allow", "email": "allow"}}}})");
    EXPECT_EQ(history("people"), "[null] insert null null {\"name\":\"Bo Chen\",\"email\":" + large + "}\n");
    space.policy("sales", "team", "Sales", R"({"tables": {"people": {"columns": {"name": "allow"}}}})");
    EXPECT_EQ(history("people"), "[null] update \"name\" \"Ada Byron\" \"Ada\"\n");
    // A rule cannot judge the row that held it.
    space.execute("UPDATE people SET email='b' WHERE id=2");
    // The row passes now, with 'b'. The version before it held the large email and counts as not
    // seen, so the history begins with the last write.
    space.policy("sales", "team", "Sales",
                 R"({"tables": {"people": {"rows": "email='b'", "columns": {"name": "allow"}}}})");
    EXPECT_EQ(history("people"), "[null] insert null null {\"name\":\"Bo Chen\"}\n");
}

// What a rule looks up may be a large table, and one page can ask about a thousand versions.
TEST(MaskedHistoryOfManyVersions, ReadsOnceWhatTheRulesLookUp) {
    int looked_up = 0;
    test::PolicySpace space({.install_functions = [&](Store&, db::Connection& db) {
        // Declared as changing, so that SQLite may not compute a call once and reuse the result.
        // It counts up from 1 and is thus true in a WHERE.
        db.define("looked_up", 1, db::Purity::changing,
                  [&](db::Call& call) { call.result(std::int64_t{++looked_up}); });
    }});
    // Adds a thousand badges, of which the last two alone have a code. Going through them in order
    // for each of 60 versions would take about 60,000 calls, against the 300 allowed below.
    space.execute(
        "WITH n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n LIMIT 1000)"
        "INSERT INTO badges(code) SELECT CASE i WHEN 999 THEN 'north' WHEN 1000 THEN 'south' END FROM n;"
        "INSERT INTO owners(region) VALUES('south')");
    with_writer(space, "system", [](db::Connection& db) { create_history_triggers(db, "people"); });
    // Two columns change each time, so 60 writes leave 120 entries, more than the page of 100
    // takes.
    for (int i = 0; i < 60; ++i)
        space.execute("UPDATE people SET region=iif(region='north','south','north'), salary=salary+1 WHERE id=1");
    space.join_team("Sales", "ana@example.com");
    const std::pair<const char*, int> cases[] = {
        // Once for the rows as they are, and once for what they were.
        {"region IN (SELECT region FROM main.owners WHERE looked_up(region)) AND id=1", 4},
        // The look-ups have no index of the table, and read it only to make one.
        {"EXISTS (SELECT 1 FROM main.badges b WHERE looked_up(b.id) AND b.code = t.region) AND id=1", 300},
    };
    for (const auto& [rule, most] : cases) {
        const Json people = {{"rows", rule}, {"columns", {{"region", "allow"}, {"salary", "allow"}}}};
        space.policy("sales", "team", "Sales", json_text({{"tables", {{"people", people}}}}));
        // Calls made while the policy was being set do not count.
        looked_up = 0;
        const auto page = history_as_seen({space, test::person({"read"})}, {.table = "people", .limit = 100});
        // Without this lower bound a page that shows nothing would meet the limit on calls as
        // well.
        EXPECT_GE(page.at("changes").size(), 60U) << rule;
        EXPECT_LE(looked_up, most) << rule;
    }
}

TEST_F(MaskedHistory, KnowsARowOnlyAsItIsWhereARuleReadsAComputedColumn) {
    // twice follows from level and has no entries of its own in the log. Row 1 passes with 5 * 2 =
    // 10, row 2 has 2 and does not.
    space.execute(
        "CREATE TABLE posts(id INTEGER PRIMARY KEY, level INTEGER, twice AS (level * 2), text TEXT);"
        "INSERT INTO posts(id,level,text) VALUES(1,5,'best'),(2,1,'hidden');"
        "INSERT INTO _tavro_tables(name,kind) VALUES('posts','table')");
    record({{"posts", "[2]", "update", "text", "a", "hidden"},
            {"posts", "[1]", "update", "text", "good", "better"},
            {"posts", "[1]", "update", "text", "better", "best"}});
    space.policy("sales", "team", "Sales",
                 R"({"tables": {"posts": {"rows": "twice > 3", "columns": {"text": "allow"}}}})");
    // The versions with 'good' and 'better' cannot be judged, so the newest change is told as an
    // insert of the row as it is.
    EXPECT_EQ(history("posts"), "[null] insert null null {\"text\":\"best\"}\n");
}

// A key may hold a NULL, and then it is no longer that of one row. Nothing tells which of them has changed.
TEST_F(MaskedHistory, TellsAChangeOnceIfAllRowsOfItsKeyAreSeen) {
    space.execute(
        "CREATE TABLE seats(room INTEGER, email TEXT, price INTEGER, PRIMARY KEY(room, email));"
        "INSERT INTO seats VALUES(4,NULL,20),(4,NULL,90);"
        "INSERT INTO _tavro_tables(name,kind) VALUES('seats','table')");
    // Both rows have the key [4,null], one at the price 20 and one at 90.
    record({{"seats", "[4,null]", "update", "email", "x", nullptr}});
    const auto shown = [&](const char* rule) {
        const Json seats = {{"rows", rule}, {"columns", {{"room", "allow"}, {"email", "allow"}}}};
        space.policy("sales", "team", "Sales", json_text({{"tables", {{"seats", seats}}}}));
        return history("seats");
    };
    EXPECT_EQ(shown("price > 0"), "[4,null] update \"email\" \"x\" null\n");
    // Just the row at 20 passes here, but the change may belong to the one at 90, so nothing is
    // told. The next rule is the reverse.
    EXPECT_EQ(shown("price < 50"), "");
    EXPECT_EQ(shown("price > 50"), "");
}

TEST_F(MaskedHistory, AClientPolicyMasksAfterTheTeam) {
    record({{"people", "[9]", "delete", nullptr, R"({"id":9,"name":"Eve Ford","salary":42,"email":"e"})", nullptr}});
    ana.client = "chat";
    // bucket(10) turns 42 into the number 40, while the id, which no rule touches, comes as the
    // text "9".
    space.policy("chat", "client", "chat",
                 R"({"tables": {"people": {"columns": {"name": {"mask": "initial"}, "email": "hide",
                                                                                 "salary": {"mask": "bucket", "args": [10]}}}}})");
    // Without a team policy no row is judged, so deletions show.
    EXPECT_EQ(history("people"), "[9] delete null {\"id\":\"9\",\"name\":\"E.\",\"salary\":40} null\n");

    record({{"people", "[1]", "update", "name", "Eve", "Ada Byron"}});
    // The team's mask makes Ada Byron into Ada, then the client's makes that A. With a team policy
    // in force the deleted row 9 no longer shows, even though the policy has no rows rule.
    space.policy("sales", "team", "Sales",
                 R"({"tables": {"people": {"columns": {"id": "allow", "name": {"mask": "first_name_only"}}}}})");
    EXPECT_EQ(history("people"), "[1] update \"name\" \"E.\" \"A.\"\n");
}

}  // namespace
}  // namespace tavro
