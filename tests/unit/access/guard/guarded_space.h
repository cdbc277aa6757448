/*
 * Fills a new workspace, through a single writer, with the tables, view, catalog entries and
 * connector secret that tests of the guards read and write.
 */
#pragma once

#include "catalog/history.h"
#include "support/space.h"

namespace tavro::test {

// A workspace with people, orders and a secret of a connector.
struct GuardedSpace : Space {
    GuardedSpace() {
        with_writer(store, "setup", [](db::Connection& db) {
            db.batch(R"sql(
CREATE TABLE people(id INTEGER PRIMARY KEY, name TEXT, email TEXT UNIQUE, _loaded_at TEXT DEFAULT (datetime('now')),
    _updated_at TEXT);
INSERT INTO people(id,name,email) VALUES(1,'Ana','ana@x.org'),(2,'Bo','bo@x.org');
CREATE TABLE orders(id INTEGER PRIMARY KEY, person INTEGER, total REAL);
INSERT INTO orders VALUES(1,1,10.5),(2,1,20),(3,2,5);
CREATE TABLE notes(email TEXT);
CREATE VIEW customers AS SELECT name, email FROM people;
INSERT INTO _tavro_tables(name,kind) VALUES('people','table'),('orders','table'),('notes','table'),('customers','view');
INSERT INTO _tavro_connector_secrets(connector,connection,vals) VALUES('crm','main','hunter2');)sql");
            // Created after the inserts, so the two people above fire no trigger. Only `people`
            // gets them; a DELETE on orders or notes therefore reports no trigger's events.
            create_history_triggers(db, "people");
        });
    }
};

}  // namespace tavro::test
