#include <fmt/format.h>
#include <gmock/gmock.h>

#include "base/text.h"
#include "catalog/history.h"
#include "guard/agent_write.h"
#include "guard/read.h"
#include "support/curious_queries.h"
#include "support/policy_space.h"

// Queries and writes of a caller who is bound by an access policy.
namespace tavro {
namespace {

using test::error_of;
using testing::HasSubstr;

struct BoundCaller : testing::Test {
    test::PolicySpace space;
    Person ana = test::person({"read", "write", "destructive"});

    BoundCaller() { space.join_team("Sales", ana.email); }

    std::string read(std::string_view sql) {
        std::string rows;
        const auto error = error_of([&] {
            rows = json_text(sql_guard_read({space, ana}, sql, Json::array(), 100)["rows"]);
        });
        return error.empty() ? rows : error;
    }
    std::string write(std::string_view sql) {
        return error_of([&] { sql_execute({space, ana}, sql, Json::array()); });
    }
};

TEST_F(BoundCaller, ReadsWhatThePolicyGrantsAndNothingElse) {
    space.policy("sales", "team", "sales", test::kSalesPolicy);
    for (const auto& [sql, rows, error] : test::kCuriousQueries) {
        const auto answer = read(sql);
        if (error.empty()) {
            EXPECT_EQ(answer, rows) << sql;
        } else {
            EXPECT_THAT(answer, HasSubstr(error)) << sql;
        }
        EXPECT_EQ(answer.find("_tp"), std::string::npos) << answer;
    }
    // The next caller gets nothing of this one's connection.
    ana.email = "root@example.com";
    EXPECT_EQ(read("SELECT count(*) FROM salaries"), "[[3]]");
}

// The views of a caller are kept between their queries.
TEST_F(BoundCaller, EveryChangeReachesTheNextQuery) {
    const auto grant = [&](std::string_view columns) {
        space.policy("sales", "team", "sales",
                     fmt::format(R"({{"tables": {{"people": {{"rows": "id<3", "columns": {}}}}}}})", columns));
    };
    const auto change = [&](const std::string& sql) {
        with_writer(space, "ana", [&](db::Connection& db) { db.batch(sql); });
    };
    const auto columns = [&] {
        return json_text(sql_guard_read({space, ana}, "SELECT * FROM people", Json::array(), 1)["columns"]);
    };
    grant(R"({"id": "allow", "name": "allow"})");
    for (int i = 0; i < 3; ++i) EXPECT_EQ(read("SELECT count(*), max(name) FROM people"), R"([[2,"Bo Chen"]])");
    change("INSERT INTO people(id,name) VALUES(0,'Zoe')");
    EXPECT_EQ(read("SELECT count(*), max(name) FROM people"), R"([[3,"Zoe"]])");

    grant(R"({"id": "allow", "name": {"mask": "initial"}})");
    EXPECT_EQ(read("SELECT name FROM people WHERE id=1"), R"([["A."]])");
    ana.hidden = {"people.id"};
    EXPECT_EQ(columns(), R"(["name"])");
    ana.hidden = {"people.name"};
    EXPECT_EQ(columns(), R"(["id"])");
    ana.hidden = {};
    EXPECT_EQ(columns(), R"(["id","name"])");

    change(
        "CREATE VIEW first_people AS SELECT name FROM people; "
        "INSERT INTO _tavro_tables(name,kind) VALUES('first_people','view')");
    EXPECT_EQ(read("SELECT max(name) FROM first_people"), R"([["Z."]])");
    change("ALTER TABLE people RENAME COLUMN name TO label");
    EXPECT_THAT(read("SELECT * FROM people"), HasSubstr("'people' is not available"));
    change("DELETE FROM _tavro_team_members");
    EXPECT_EQ(read("SELECT count(*) FROM salaries"), "[[3]]");
}

TEST_F(BoundCaller, ReadsWhyAQueryFailed) {
    space.policy("sales", "team", "sales", test::kSalesPolicy);
    const std::vector<std::pair<std::string, std::string>> cases = {
        {"SELECT * FROM nowhere",
         "invalid SQL: no such table: nowhere — tables you can read: badges, orders, people. `workspace_describe` "
         "details "
         "them."},
        {"SELECT * FROM main.orders",
         "refused: 'orders' is not available under your access policy (it is not part of what you may read, or it can "
         "only be read through the policy)"},
        {"SELECT 1; SELECT 2", "Invalid SQL: Multiple statements provided"},
        {"SELECT ?", "Invalid SQL: Wrong number of parameters passed to query. Got 0, needed 1"},
        {"EXPLAIN SELECT 1",
         "refused: reading only allows SELECT / WITH, and EXPLAIN is not available under an access policy. A write "
         "goes "
         "through `sql_execute` ('write' right)."},
    };
    for (const auto& [sql, error] : cases) EXPECT_EQ(read(sql), error) << sql;
}

TEST_F(BoundCaller, WritesOnlyWithWhatTheySeeAsItIsStored) {
    with_writer(space, "ana", [](db::Connection& db) {
        db.batch("CREATE TABLE notes(t); INSERT INTO _tavro_tables(name,kind) VALUES('notes','table')");
        for (const auto* table : {"people", "orders", "notes"}) create_history_triggers(db, table);
    });
    space.policy("sales", "team", "sales", R"({"tables": {
        "notes": {"columns": {"t": "allow"}},
        "badges": {"rows": "id > 7", "columns": {"id": "allow", "code": "allow"}},
        "people": {"columns": {"id": "allow", "name": "allow", "email": {"mask": "initial"}}},
        "orders": {"rows": "total > 100", "columns": {"id": "allow", "total": "allow"}}}})");
    const std::string email =
        "refused: your access policy shows you the column 'people.email' masked, and this statement would use its "
        "stored values: write with `table_upsert`";
    const std::string orders =
        "refused: your access policy shows you only some rows of 'orders', and this statement could reach the others: "
        "write single rows with `table_upsert`";
    const std::string people =
        "refused: your access policy shows you the columns of 'people' only in part: insert rows with `table_upsert`";
    const std::vector<std::pair<std::string, std::string>> cases = {
        {"INSERT INTO notes VALUES('x')", ""},
        {"INSERT INTO notes SELECT name FROM people", ""},
        {"INSERT INTO badges VALUES(1,'x-1')", ""},
        {"UPDATE people SET name='Ada B.' WHERE id=1", ""},
        {"DELETE FROM notes WHERE t='x'", ""},
        // Copies.
        {"INSERT INTO notes SELECT email FROM people", email},
        {"INSERT INTO notes SELECT email FROM (SELECT 0 AS email) FULL JOIN people USING(email)", email},
        {"WITH c AS (SELECT email FROM people) INSERT INTO notes SELECT email FROM c", email},
        {"INSERT INTO notes SELECT amount FROM salaries", "refused: the table 'salaries' is not in your rights"},
        {"INSERT INTO notes SELECT new FROM _tavro_history",
         "refused: the table '_tavro_history' is not in your rights"},
        {"INSERT INTO notes SELECT name FROM top_people", "refused: the table 'top_people' is not in your rights"},
        {"INSERT INTO badges VALUES(7,'x') ON CONFLICT(id) DO UPDATE SET code=badges.code",
         replace_all(orders, "orders", "badges")},
        // Conditions and counts.
        {"UPDATE notes SET t='y' WHERE (SELECT salary FROM people WHERE id=1)>4000",
         "refused: this statement uses columns of 'people' that are not in your read rights: name those that you see"},
        {"UPDATE notes SET t=(SELECT count(*) FROM orders)", orders},
        {"DELETE FROM people WHERE email LIKE 'a%'", email},
        {"DELETE FROM orders", orders},
        {"UPDATE orders SET total=0", orders},
        // What they do not see.
        {"UPDATE people SET email='x'", email},
        {"INSERT INTO people(id,salary) VALUES(9,1)", people},
        {"INSERT INTO people VALUES(9)", people},
        {"INSERT INTO salaries VALUES(1,1)", "refused: the table 'salaries' is not in your rights"},
        {"INSERT INTO nowhere VALUES(1)",
         "invalid SQL: no such table: nowhere — tables in this space: badges, notes, orders, people. `workspace_describe` "
         "details them."},
    };
    for (const auto& [sql, error] : cases) EXPECT_EQ(write(sql), error) << sql;
}

}  // namespace
}  // namespace tavro
