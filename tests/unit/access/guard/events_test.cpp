#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "base/text.h"
#include "guarded_space.h"

// What SQLite tells an authorizer, and how: the rules of the guards rest on it, and versions differ.
namespace tavro {
namespace {

const std::map<int, std::string> kNames = {{SQLITE_READ, "read"},     {SQLITE_INSERT, "insert"},
                                           {SQLITE_UPDATE, "update"}, {SQLITE_DELETE, "delete"},
                                           {SQLITE_ATTACH, "attach"}, {SQLITE_FUNCTION, "function"},
                                           {SQLITE_PRAGMA, "pragma"}, {SQLITE_TRANSACTION, "transaction"}};

// The first time of every event, as "name(first,second,database,accessor)".
std::string events_of(db::Connection& db, const std::string& sql) {
    std::vector<std::string> events;
    db.set_authorizer([&](const db::Connection::Action& action) {
        const auto name = kNames.find(action.code);
        if (name == kNames.end()) return SQLITE_OK;
        auto event =
            fmt::format("{}({},{},{},{})", name->second, action.first, action.second, action.database, action.accessor);
        if (std::ranges::find(events, event) == events.end()) events.push_back(std::move(event));
        return SQLITE_OK;
    });
    db.prepare(sql);
    db.clear_authorizer();
    return join(events, " ");
}

struct Case {
    std::string sql, events;
};

const std::vector<Case> kCases = {
    {"SELECT email FROM People", "read(people,email,main,)"},
    // Without a column the names come as typed, and the database only when it was typed.
    {"SELECT count(*) FROM People", "function(,count,,) read(People,,,)"},
    {"SELECT 1 FROM MAIN.People", "read(People,,MAIN,)"},
    {"SELECT rowid FROM people", "read(people,id,main,) read(people,,,)"},
    // Our own addition to SQLite: the columns that joins compare.
    {"SELECT g.email FROM (SELECT 'x' AS email) g JOIN people USING(email)", "read(people,email,main,)"},
    {"SELECT g.email FROM (SELECT 'x' AS email) g NATURAL JOIN people", "read(people,email,main,)"},
    {"SELECT email FROM (SELECT 'x' AS email) FULL JOIN people USING(email)", "read(people,email,main,)"},
    {"SELECT 1 FROM notes LEFT JOIN orders ON 0 RIGHT JOIN people USING(email)",
     "read(notes,email,main,) read(people,email,main,) read(orders,,,)"},
    // The accessor is the view or the trigger. By our own change to SQLite it is never a WITH clause.
    {"SELECT name FROM customers",
     "read(people,name,main,customers) read(people,email,main,customers) read(customers,name,main,)"},
    {"WITH c AS (SELECT email FROM people) SELECT email FROM c", "read(people,email,main,)"},
    {"WITH c AS MATERIALIZED (SELECT 1 FROM people) SELECT * FROM c", "read(people,,,)"},
    {"DELETE FROM people",
     "delete(people,,main,) insert(_tavro_history,,main,_mh_people_d) function(,tavro_actor,,_mh_people_d) "
     "function(,tavro_import,,_mh_people_d) function(,json_array,,_mh_people_d) read(people,id,main,_mh_people_d) "
     "function(,json_object,,_mh_people_d) read(people,name,main,_mh_people_d) read(people,email,main,_mh_people_d)"},
    {"INSERT INTO orders(id) VALUES(1) ON CONFLICT(id) DO UPDATE SET total=excluded.total",
     "insert(orders,,main,) read(orders,id,main,) update(orders,,main,) update(orders,total,main,)"},
    {"DELETE FROM orders", "delete(orders,,main,)"},
    {"PRAGMA Table_Info(\"People\")", "pragma(Table_Info,People,,)"},
    {"ATTACH 'x' AS y", "attach(x,,,)"},
    {"BEGIN", "transaction(BEGIN,,,)"},
};

TEST(AuthorizerEvents, AreThoseThatTheGuardsKnow) {
    test::GuardedSpace space;
    with_writer(space.store, "ana", [](db::Connection& db) {
        for (const auto& [sql, events] : kCases) EXPECT_EQ(events_of(db, sql), events) << sql;
    });
}

// Our own addition to SQLite: without it, the error would tell which columns a table has that is kept from the reader.
TEST(AuthorizerEvents, ATableIsAskedAboutBeforeItsColumnsAreLookedUp) {
    test::GuardedSpace space;
    const auto refused_table = [](db::Connection& db, const std::string& sql) {
        std::string table;
        db.set_authorizer([&](const db::Connection::Action& action) {
            if (action.first.empty() || action.first.starts_with("pragma_")) return SQLITE_OK;
            table = fmt::format("{} by '{}'", action.first, action.accessor);
            return SQLITE_DENY;
        });
        EXPECT_THROW(db.prepare(sql), db::Error) << sql;
        db.clear_authorizer();
        return table;
    };
    with_writer(space.store, "ana", [&](db::Connection& db) {
        for (const char* sql : {"SELECT absent FROM people", "SELECT 1 WHERE 1 IN (SELECT absent FROM People)",
                                "WITH c AS (SELECT absent FROM people) SELECT * FROM c", "UPDATE people SET absent=1",
                                "SELECT * FROM people UNION SELECT 1", "SELECT absent FROM main.people, people"})
            EXPECT_EQ(refused_table(db, sql), "people by ''") << sql;
        for (const char* sql : {"SELECT absent FROM customers", "DELETE FROM customers"})
            EXPECT_EQ(refused_table(db, sql), "customers by ''") << sql;
    });
}

}  // namespace
}  // namespace tavro
