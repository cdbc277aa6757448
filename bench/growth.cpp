// Work that must not grow with the rows of a table or with the number of tables.

#include "bench.h"

namespace tavro::bench {

namespace {

// The condition holds for each of the rows inserted below, whose ids start at 1. The policy thus
// hides no row, and only adds a rule and a mask to be dealt with.
void put_policy_in_force(Store& store) {
    const Json rule = {{"rows", "id > 0"}, {"columns", {{"id", "allow"}, {"c1", {{"mask", "initial"}}}}}};
    test::Workspace(store).policy("bench", "team", "Bench", json_text({{"tables", {{"items", rule}}}}));
}

void measure_many_rows() {
    Server server;
    server.call("table_define", table_definition("items"));
    Store store(server.data(), "default", test::kMasterKey);
    with_writer(store, "bench", [](db::Connection& db) {
        db.run(
            "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n LIMIT 1000000) "
            "INSERT INTO items(id, c1) SELECT i, 'value '||i FROM n");
    });
    const auto one_row = tool_call("sql_query", {{"sql", "SELECT * FROM items WHERE id = ?"}, {"params", {500'000}}});
    print_row("one row of 1,000,000 by key, 32 connections", load(server.port(), one_row, 32, 2s));
    print_row("table_history, newest 50 of 1,000,000",
              load(server.port(), tool_call("table_history", {{"table", "items"}, {"limit", 50}}), 1, 1s));
    // The policy comes after the two reads above, so that their figures are without it.
    put_policy_in_force(store);
    int defined = 0;
    print_row("table_define with a policy in force",
              repeat(10, [&] { server.call("table_define", table_definition(fmt::format("t{}", ++defined))); }));
}

void measure_many_tables() {
    Server server;
    int defined = 0;
    const auto define = [&] { server.call("table_define", table_definition(fmt::format("t{}", ++defined))); };
    print_row("table_define, the first 10 tables", repeat(10, define));
    // Its timing is dropped: the calls only bring the number of tables from 10 to 490, so that the
    // next row measures the 491st to the 500th.
    repeat(480, define);
    print_row("table_define, up to the 500th table", repeat(10, define));
    print_row("workspace_describe, 500 tables",
              load(server.port(), tool_call("workspace_describe", Json::object()), 1, 1s));
}

// A table as it comes from an order system. Three of its columns have a million values.
constexpr std::string_view kSales =
    "CREATE TABLE {0}(id INTEGER PRIMARY KEY, at TEXT, customer TEXT, email TEXT, city TEXT, status TEXT, amount REAL, "
    "note TEXT); INSERT INTO _tavro_tables(name,kind) VALUES('{0}','table'); "
    "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n LIMIT {1}) INSERT INTO {0} "
    "SELECT i, datetime(1700000000+i*31, 'unixepoch'), 'Customer '||(i*7919%50000), 'person'||(i*31%{1})||'@example.com', "
    "'city '||(i%20), CASE WHEN i%10<7 THEN 'paid' WHEN i%10<9 THEN 'open' END, i*7%90001/100.0, "
    "'order '||i||', sent by post' FROM n";

void measure_profiles() {
    Server server;
    Store store(server.data(), "default", test::kMasterKey);
    for (const int rows : {100'000, 1'000'000}) {
        const auto table = fmt::format("sales_{}", rows);
        // The batch creates the table without table_define and therefore enters it in
        // _tavro_tables itself. A tenth of the statuses are NULL, because a row whose number ends
        // in 9 matches neither WHEN.
        with_writer(store, "bench", [&](db::Connection& db) { db.batch(fmt::format(kSales, table, rows)); });
        // Keeps the number of columns in the last answer. Printed below the time, it shows whether
        // a quick profile was also a full one.
        std::size_t told = 0;
        print_row(fmt::format("table_profile, {} rows of 8 columns", rows), repeat(3, [&] {
                      told = server.call("table_profile", {{"table", table}})["columns"].size();
                  }));
        fmt::print("{:<52} {:>12}\n", "columns that it tells", told);
        // There are 50,000 customers with equally many rows each, 2 in the smaller table and 20 in
        // the larger. The grouping has to count them all before it can give five.
        const auto grouping = fmt::format("SELECT customer, count(*) FROM {} GROUP BY 1 ORDER BY 2 LIMIT 5", table);
        print_row("one grouping by sql_query", repeat(3, [&] { server.call("sql_query", {{"sql", grouping}}); }));
    }
}

}  // namespace

// Each part starts a server of its own, so the million rows of one do not weigh on the figures of
// another.
void measure_growth() {
    measure_profiles();
    measure_many_rows();
    measure_many_tables();
}

}  // namespace tavro::bench
