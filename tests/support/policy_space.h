/*
 * Fills a store with a small fixed set of tables, views and teams, and gives tests a space that
 * has them from the start. The tables are made with plain SQL, so the same batch also enters them
 * in the store's own _tavro_ tables, which must exist by then.
 */
#pragma once

#include "support/space.h"

namespace tavro::test {

// A few tables of people's own, two teams, and definitions that read the tables.
inline void create_policy_tables(Store& store) {
    with_writer(store, "system", [](db::Connection& db) {
        // The name 'dropped' is listed without a table behind it. late_orders gives the orders 12
        // and 13, while raw_orders gives all four and names its table with the schema. top_people
        // reads a copy of the names made here, so later changes to people do not reach it. Tests
        // may rely on these rows and ids, so change them with care.
        db.batch(R"(
            CREATE TABLE people(id INTEGER PRIMARY KEY, name TEXT, email TEXT, region TEXT, salary INTEGER);
            INSERT INTO people VALUES(1,'Ada Byron','ada@example.com','north',5000),
                                     (2,'Bo Chen','bo@example.com','south',4000),
                                     (3,'Cleo Diaz','cleo@example.com','north',3000);
            CREATE TABLE orders(id INTEGER PRIMARY KEY, person_id INTEGER, total INTEGER, note TEXT);
            INSERT INTO orders VALUES(10,1,120,'gift'),(11,2,250,NULL),(12,3,399,'late'),(13,3,40,'late');
            CREATE TABLE badges(id INTEGER PRIMARY KEY, code TEXT);
            INSERT INTO badges VALUES(7,'x-7'),(8,'x-8');
            CREATE TABLE salaries(person_id INTEGER, amount INTEGER);
            INSERT INTO salaries VALUES(1,5000),(2,4000),(3,3000);
            CREATE TABLE owners(email TEXT, region TEXT);
            INSERT INTO owners VALUES('ana@example.com','north');
            CREATE VIEW late_orders AS SELECT id, total FROM orders WHERE note='late';
            CREATE VIEW raw_orders AS SELECT id, total FROM main.orders;
            CREATE TABLE _tavro_mv_top_people AS SELECT name FROM people;
            CREATE VIEW top_people AS SELECT * FROM _tavro_mv_top_people;
            INSERT INTO _tavro_tables(name,kind) VALUES('people','table'),('orders','table'),('badges','table'),
                ('salaries','table'),('owners','table'),('dropped','table'),
                ('late_orders','view'),('raw_orders','view'),('top_people','view');
            INSERT INTO _tavro_matviews(name,sql) VALUES('top_people','SELECT name FROM people');
            INSERT INTO _tavro_teams(name) VALUES('Sales'),('Support');
        )");
    });
}

// A workspace with those tables.
struct PolicySpace : Space {
    // The base is constructed first, so its store is ready to be filled here.
    explicit PolicySpace(StoreHooks hooks = {}) : Space(std::move(hooks)) { create_policy_tables(store); }
};

}  // namespace tavro::test
