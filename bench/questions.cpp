// A question's breakdown beside the plain SQL that gives the same figures: the question must add next to nothing.

#include "bench.h"

namespace tavro::bench {

// The server and the Store share one data folder: the table is filled directly through the Store
// and then queried through the server. The table has to exist in _tavro_tables too, since no
// table_define is called for it.
void measure_questions() {
    Server server;
    Store store(server.data(), "default", test::kMasterKey);
    with_writer(store, "bench", [](db::Connection& db) {
        db.run("CREATE TABLE sales(id INTEGER PRIMARY KEY, city TEXT, amount REAL)");
        db.run("INSERT INTO _tavro_tables(name,kind) VALUES('sales','table')");
        // i%20 gives 20 cities with 50,000 rows each, and i%900 gives amounts from 0 to 899.
        db.run(
            "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n LIMIT 1000000) "
            "INSERT INTO sales SELECT i, 'city '||(i%20), i%900 FROM n");
    });
    server.call("question_define", {{"name", "revenue"},
                                    {"base", "SELECT * FROM sales"},
                                    {"measures", {{"total", "sum(amount)"}}},
                                    {"dimensions", {"city"}}});
    const Json breakdown = {{"name", "revenue"}, {"shape", "breakdown"}, {"by", {"city"}}};
    // Groups by the same column and sums the same amounts as the question, so the difference
    // between the two rows is what the question adds.
    const Json plain = {{"sql", "SELECT city, count(*), sum(amount) FROM sales GROUP BY city"}};
    print_row("a question's breakdown of 1,000,000 rows", repeat(5, [&] { server.call("question_run", breakdown); }));
    print_row("the same figures by sql_query", repeat(5, [&] { server.call("sql_query", plain); }));
}

}  // namespace tavro::bench
