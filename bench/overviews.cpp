// The data behind the console and the desktop window.

#include "bench.h"

namespace tavro::bench {

namespace {

// Only c0 to c3 are filled, so the other sixteen columns hold NULL in each of the 1,000 rows.
// SQLite accepts the recursion in n without the word RECURSIVE, and the LIMIT is what ends it.
void make_table(Server& server, const std::string& name) {
    Json columns = Json::array();
    for (int i = 0; i < 20; ++i) columns.push_back({{"name", fmt::format("c{}", i)}, {"type", "text"}});
    server.call("table_define", {{"name", name}, {"columns", columns}});
    server.call("sql_execute",
                {{"sql", fmt::format("INSERT INTO {}(c0,c1,c2,c3) WITH n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n "
                                     "LIMIT 1000) SELECT i, hex(randomblob(16)), hex(randomblob(16)), i FROM n",
                                     name)}});
}

}  // namespace

void measure_overviews() {
    Server server;
    for (int i = 0; i < 150; ++i) make_table(server, fmt::format("t{}", i));
    // The first element spells out its type, because the type of the list cannot be deduced from
    // bare braces. Each path goes with the token it is asked with.
    for (const auto& [path, token] : {std::pair<std::string, std::string>{"/admin/overview", test::kAdminToken},
                                      {"/local/data?part=tables", test::kServiceToken},
                                      {"/local/overview", test::kServiceToken}}) {
        print_row(path + " (150 tables)", repeat(20, [&] {
                      const auto answer = server.send("GET", path, token);
                      // A refusal would be answered quickly and pass for a good time, so it ends
                      // the measurement instead.
                      if (answer.status != 200) throw Error(answer.body);
                  }));
    }
}

}  // namespace tavro::bench
