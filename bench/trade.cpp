// What people ask of a trading company's orders: by a person under a policy, by one without, and of plain SQLite on an
// open copy that holds just what the policy shows.

#include "bench.h"
#include "db/sql.h"
#include "store/registry.h"

namespace tavro::bench {

namespace {

struct Filled {
    std::string_view name, columns, rows;
    // What the policy shows of it.
    std::string_view visible;
};

// `n` holds the numbers up to the table's size, and `r(k)` stands for a number that looks random.
const std::vector<Filled> kTables = {
    {"regions", "id INTEGER PRIMARY KEY, name TEXT", "SELECT i, 'region '||i FROM n LIMIT 5", "1"},
    {"nations", "id INTEGER PRIMARY KEY, region INTEGER, name TEXT", "SELECT i, i%5+1, 'nation '||i FROM n LIMIT 25",
     "1"},
    {"suppliers", "id INTEGER PRIMARY KEY, nation INTEGER, name TEXT",
     "SELECT i, r(7)%25+1, 'supplier '||i FROM n LIMIT 1000", "t.id > 5"},
    {"customers", "id INTEGER PRIMARY KEY, nation INTEGER, name TEXT, segment INTEGER",
     "SELECT i, r(3)%25+1, 'customer '||i, i%5 FROM n LIMIT 15000", "t.segment <> 4"},
    {"parts", "id INTEGER PRIMARY KEY, name TEXT, brand INTEGER, size INTEGER, container INTEGER, note TEXT",
     "SELECT i, 'part '||r(5)%97||' '||r(11)%89, r(13)%25, r(17)%50, r(19)%40, printf('%0100d', i) FROM n LIMIT 20000",
     "1"},
    {"offers", "part INTEGER, supplier INTEGER, cost REAL, note TEXT, PRIMARY KEY(part, supplier)",
     "SELECT (i-1)/4+1, ((i-1)/4+(i%4)*250)%1000+1, r(23)%1000, printf('%0120d', i) FROM n LIMIT 80000", "1"},
    {"orders", "id INTEGER PRIMARY KEY, customer INTEGER, day TEXT, total REAL, priority INTEGER",
     "SELECT i, r(29)%15000+1, date('1992-01-01', '+'||(r(31)%2400)||' days'), r(37)%400000, i%5 FROM n LIMIT 150000",
     "t.priority <> 4"},
    {"lines",
     "order_id INTEGER, line INTEGER, part INTEGER, supplier INTEGER, quantity INTEGER, price REAL, discount REAL, "
     "mode INTEGER, PRIMARY KEY(order_id, line)",
     "SELECT (i-1)/4+1, i%4+1, r(41)%20000+1, (r(41)%20000+(i%4)*250)%1000+1, r(43)%50+1, r(47)%90000, r(53)%10/100.0, "
     "r(59)%7 FROM n LIMIT 600000",
     "t.mode < 6"},
};

struct Query {
    std::string_view what, sql;
};

const std::vector<Query> kQueries = {
    {"the newest 20 orders", "SELECT * FROM orders ORDER BY id DESC LIMIT 20"},
    {"the next page of orders", "SELECT * FROM orders WHERE id > 70000 ORDER BY id LIMIT 20"},
    {"one order or another", "SELECT * FROM orders WHERE id = 1 OR id = 7"},
    {"the last order's number", "SELECT max(id) FROM orders"},
    {"the sums of 50 orders' lines",
     "SELECT id, (SELECT sum(price) FROM lines WHERE order_id = o.id) FROM orders o WHERE id BETWEEN 500 AND 549"},
    {"the lines of a customer's orders",
     "SELECT l.* FROM orders o JOIN lines l ON l.order_id = o.id WHERE o.customer = 77"},
    {"the same with IN", "SELECT * FROM lines WHERE order_id IN (SELECT id FROM orders WHERE customer = 77)"},
    {"sales within a region",
     "SELECT n.name, sum(l.price * (1 - l.discount)) AS sales FROM customers c, orders o, lines l, suppliers s, nations "
     "n, regions r WHERE c.id = o.customer AND l.order_id = o.id AND l.supplier = s.id AND c.nation = s.nation AND "
     "s.nation = n.id AND n.region = r.id AND r.name = 'region 3' AND o.day >= '1994-01-01' AND o.day < "
     "date('1994-01-01', '+1 year') GROUP BY n.name ORDER BY sales DESC"},
    {"sales of three kinds of parts",
     "SELECT sum(l.price * (1 - l.discount)) FROM lines l, parts p WHERE (p.id = l.part AND p.brand = 12 AND "
     "p.container IN (1,2,3,4) AND l.quantity >= 1 AND l.quantity <= 1 + 10 AND p.size BETWEEN 1 AND 5 AND l.mode IN "
     "(0,1)) OR (p.id = l.part AND p.brand = 23 AND p.container IN (5,6,7,8) AND l.quantity >= 10 AND l.quantity <= 10 "
     "+ 10 AND p.size BETWEEN 1 AND 10 AND l.mode IN (0,1)) OR (p.id = l.part AND p.brand = 3 AND p.container IN "
     "(9,10,11,12) AND l.quantity >= 20 AND l.quantity <= 20 + 10 AND p.size BETWEEN 1 AND 15 AND l.mode IN (0,1))"},
    {"profit by nation and year",
     "SELECT n.name, strftime('%Y', o.day) AS year, sum(l.price * (1 - l.discount) - f.cost * l.quantity) FROM parts p, "
     "suppliers s, lines l, offers f, orders o, nations n WHERE s.id = l.supplier AND f.supplier = l.supplier AND "
     "f.part = l.part AND p.id = l.part AND o.id = l.order_id AND s.nation = n.id AND p.name LIKE '%7%' GROUP BY 1, 2 "
     "ORDER BY 1, 2 DESC"},
};

void fill(db::Connection& db) {
    for (const auto& table : kTables) {
        db.run(fmt::format("CREATE TABLE {}({})", table.name, table.columns));
        auto rows = std::string(table.rows);
        for (auto at = rows.find("r("); at != rows.npos; at = rows.find("r(", at)) {
            const auto end = rows.find(')', at);
            rows.replace(at, end - at + 1,
                         fmt::format("(i*{}%1000003*7919%1000033)", rows.substr(at + 2, end - at - 2)));
        }
        db.run(fmt::format(
            "INSERT INTO {} WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i < 600000) {}",
            table.name, rows));
    }
}

void put_policy_in_force(Store& store) {
    Json tables;
    for (const auto& table : kTables) {
        Json columns;
        for (const auto& column : sql::table_columns(*store_reader(store), table.name)) columns[column.name] = "allow";
        tables[std::string(table.name)] = {{"rows", table.visible}, {"columns", columns}};
    }
    const test::Workspace space(store);
    space.join_team("Bench", kLocalOwner);
    space.policy("bench", "team", "Bench", json_text({{"tables", tables}}));
}

void measure_queries(std::string_view who, const std::function<void(std::string_view)>& ask) {
    for (const auto& [what, sql] : kQueries) {
        try {
            print_row(fmt::format("{}, {}", what, who), repeat(300ms, [&] { ask(sql); }));
        } catch (const std::exception& error) {
            fmt::print("{}, {}: {}\n", what, who, std::string_view(error.what()).substr(0, 100));
        }
    }
}

}  // namespace

void measure_trade() {
    Server server;
    Store store(server.data(), "default", test::kMasterKey);
    with_writer(store, "bench", [](db::Connection& db) {
        fill(db);
        for (const auto& table : kTables) db.run("INSERT INTO _tavro_tables(name,kind) VALUES(?,'table')", table.name);
    });
    const auto ask = [&](std::string_view sql) { server.call("sql_query", {{"sql", sql}}); };

    const test::TempFolder folder;
    auto plain = db::Connection::writer(folder.path() / "plain.db");
    fill(plain);
    for (const auto& table : kTables)
        plain.run(fmt::format("DELETE FROM {0} WHERE rowid IN (SELECT rowid FROM {0} AS t WHERE NOT ({1}))", table.name,
                              table.visible));
    measure_queries("plain", [&](std::string_view sql) {
        auto statement = plain.prepare(std::string(sql));
        while (statement.step()) {
        }
    });
    measure_queries("no policy", ask);
    put_policy_in_force(store);
    measure_queries("a policy", ask);
}

}  // namespace tavro::bench
