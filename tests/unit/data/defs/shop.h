#pragma once

#include <string>
#include <vector>

#include "base/json.h"
#include "support/space.h"

namespace tavro::test {

// A workspace with a few customers and their orders, and one secret.
struct Shop : Space {
    Shop() {
        execute(R"sql(
CREATE TABLE customers(id INTEGER PRIMARY KEY, name TEXT, city TEXT);
CREATE TABLE orders(id INTEGER PRIMARY KEY, customer INTEGER, amount REAL, day TEXT);
INSERT INTO customers VALUES(1,'Ana','Lyon'),(2,'Ben','Nice'),(3,'Cleo',NULL);
INSERT INTO orders VALUES(1,1,10,'2025-01-05'),(2,1,20,'2025-02-05'),(3,2,5,'2025-02-06');
INSERT INTO _tavro_tables(name,kind,created_at) VALUES('customers','table','2025-01-01 00:00:00'),
    ('orders','table','2025-01-01 00:00:00');
INSERT INTO _tavro_connector_secrets VALUES('crm','default','{"key":"k-123"}');)sql");
    }

    // What a detach with purge leaves behind.
    void purge(const std::string& table, const std::string& columns) {
        execute("DROP TABLE " + table + "; DELETE FROM _tavro_tables WHERE name='" + table +
                "'; INSERT INTO _tavro_purged(table_name,columns) VALUES('" + table + "','" + columns + "')");
    }
    // The active policy of a team that has one member. It shows both tables.
    void bind_by_policy(const Person& person) {
        execute(R"sql(
INSERT INTO _tavro_policies(name,kind,principal,active_version) VALUES('p','team','sales',1);
INSERT INTO _tavro_policy_versions(name,version,text,status,spec) VALUES('p',1,'','active','{"tables":{
    "customers":{"columns":{"id":"allow","name":"allow","city":"allow"}},
    "orders":{"columns":{"id":"allow","customer":"allow","amount":"allow","day":"allow"}}}}');
INSERT INTO _tavro_team_members VALUES('sales',')sql" +
                person.email + "')");
    }
    // The rows of a query as compact JSON.
    std::string json_rows(const std::string& sql) {
        Json rows = Json::array();
        auto db = store_reader(store);
        for (auto& row : db->query(sql)) {
            Json cells = Json::array();
            for (int i = 0; i < row.columns(); ++i) cells.push_back(row.json(i));
            rows.push_back(std::move(cells));
        }
        return json_text(rows);
    }
};

}  // namespace tavro::test
