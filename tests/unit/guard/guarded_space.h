/*
 * Sets up in its constructor a small workspace whose tables are filled through one SQL batch on a
 * writer connection. Statements run in order, so the triggers exist before Ana and Bo are inserted
 * and both inserts are already in the history when a test starts. The rows of `orders` leave no
 * history.
 */
#pragma once

#include "support/space.h"

namespace tavro::test {

// A workspace with people, orders and a secret of a connector. The triggers of `people` are those that record
// histories.
struct GuardedSpace : Space {
    GuardedSpace() {
        // An update of only an email records nothing, since `_mh_people_u` compares names. The
        // same comparison keeps the nested update of `_updated_at` from adding a second history
        // row, and the WHEN of `_mh_people_ts` keeps it from setting itself off again.
        with_writer(store, "setup", [](db::Connection& db) {
            db.batch(R"sql(
CREATE TABLE people(id INTEGER PRIMARY KEY, name TEXT, email TEXT UNIQUE, _updated_at TEXT);
CREATE TRIGGER _mh_people_i AFTER INSERT ON people BEGIN
    INSERT INTO _tavro_history(actor,table_name,op,new) VALUES(tavro_actor(),'people','insert',json_object('email',NEW.email)); END;
CREATE TRIGGER _mh_people_u AFTER UPDATE ON people BEGIN
    INSERT INTO _tavro_history(actor,table_name,op,new) SELECT tavro_actor(),'people','update',NEW.email WHERE OLD.name IS NOT NEW.name; END;
CREATE TRIGGER _mh_people_d AFTER DELETE ON people BEGIN
    INSERT INTO _tavro_history(actor,table_name,op,old) VALUES(tavro_actor(),'people','delete',json_object('email',OLD.email)); END;
CREATE TRIGGER _mh_people_ts AFTER UPDATE ON people WHEN OLD.name IS NOT NEW.name BEGIN
    UPDATE people SET _updated_at=datetime('now') WHERE _rowid_=NEW._rowid_; END;
INSERT INTO people(id,name,email) VALUES(1,'Ana','ana@x.org'),(2,'Bo','bo@x.org');
CREATE TABLE orders(id INTEGER PRIMARY KEY, person INTEGER, total REAL);
INSERT INTO orders VALUES(1,1,10.5),(2,1,20),(3,2,5);
CREATE TABLE notes(email TEXT);
CREATE VIEW customers AS SELECT name, email FROM people;
INSERT INTO _tavro_tables(name,kind) VALUES('people','table'),('orders','table'),('notes','table'),('customers','view');
INSERT INTO _tavro_connector_secrets(connector,connection,vals) VALUES('crm','main','hunter2');)sql");
        });
    }
};

}  // namespace tavro::test
