// Work that must not grow with the rows of a table or with the number of tables.

#include "bench.h"

namespace tavro::bench {

namespace {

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
    repeat(480, define);
    print_row("table_define, up to the 500th table", repeat(10, define));
    print_row("workspace_describe, 500 tables",
              load(server.port(), tool_call("workspace_describe", Json::object()), 1, 1s));
}

// A profile may take no longer than one grouping of each column.
void measure_profiles() {
    Server server;
    Store store(server.data(), "default", test::kMasterKey);
    for (const int rows : {100'000, 1'000'000}) {
        const auto table = fmt::format("sales_{}", rows);
        with_writer(store, "bench", [&](db::Connection& db) {
            db.run(fmt::format("CREATE TABLE {}(id INTEGER PRIMARY KEY, city TEXT, amount REAL)", table));
            db.run("INSERT INTO _tavro_tables(name,kind) VALUES(?,'table')", table);
            db.run(
                fmt::format("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n LIMIT {}) "
                            "INSERT INTO {} SELECT i, 'city '||(i%20), i*7%90001 FROM n",
                            rows, table));
        });
        print_row(fmt::format("table_profile, {} rows of 3 columns", rows), repeat(3, [&] {
                      server.call("table_profile", {{"table", table}});
                  }));
        print_row("one grouping of each column by sql_query", repeat(3, [&] {
                      for (const char* column : {"id", "city", "amount"}) {
                          const auto grouping = fmt::format(
                              "SELECT {0}, count(*) FROM {1} GROUP BY {0} ORDER BY 2 LIMIT 5", column, table);
                          server.call("sql_query", {{"sql", grouping}});
                      }
                  }));
    }
}

}  // namespace

void measure_growth() {
    measure_profiles();
    measure_many_rows();
    measure_many_tables();
}

}  // namespace tavro::bench
