// The same work at two sizes each, so that whatever grows faster than its work shows.

#include <thread>

#include "bench.h"

namespace tavro::bench {

namespace {

void measure_import(Server& server, int rows) {
    const auto url = server.call("file_upload_request", {{"name", "items"}})["upload_url"].get<std::string>();
    std::string csv = "id;c1\n";
    // Spreads the 100 ids over the whole table: 1, 101 and so on up to 9901 for 10,000 rows, and
    // 1, 10001 up to 990001 for a million. `rows` must be at least 100, or the step is 0 and all
    // the ids are 1.
    for (int i = 0; i < 100; ++i) csv += fmt::format("{};changed\n", 1 + i * (rows / 100));
    net::HttpClient().send({.method = "PUT", .url = url + "?name=items.csv", .headers = {}, .body = csv});
    Json import = {{"file", "items.csv"}, {"table", "items"}, {"key_columns", {"id"}}};
    // Called once without "dry_run" and outside the measurement. Only the calls with "dry_run" set
    // to false are timed, and after the first of them c1 already holds "changed" in these rows.
    server.call("import_run", import);
    import["dry_run"] = false;
    print_row(fmt::format("import of 100 rows into {}", rows), repeat(10, [&] { server.call("import_run", import); }));
}

// The backup is the work in the background and the update is what is timed beside it. The update
// makes c2 one dot longer, so each one really changes the row.
void measure_writes_beside_a_backup(Server& server, int rows) {
    const auto back_up = [&] {
        const auto answer = server.send("POST", "/admin/backup", test::kAdminToken);
        if (answer.status != 200) throw Error(answer.body);
    };
    const auto write = [&] { server.call("sql_execute", {{"sql", "UPDATE items SET c2=c2||'.' WHERE id=7"}}); };
    print_row(fmt::format("writes during a backup of {} rows", rows), repeat_beside(back_up, write));
}

// The table is defined through the server but filled directly through a Store on the same folder,
// as a single statement. The ids begin at 1, so the row 7 that the writes update exists at either
// size.
void measure_rows(int rows) {
    Server server;
    server.call("table_define", table_definition("items"));
    Store store(server.data(), "default", test::kMasterKey);
    with_writer(store, "bench", [&](db::Connection& db) {
        db.run(
            "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n LIMIT ?) "
            "INSERT INTO items(id, c1, c2, c3) SELECT i, 'value '||i, i%100, i%7 FROM n",
            rows);
    });
    measure_import(server, rows);
    measure_writes_beside_a_backup(server, rows);
}

// `columns` includes the id, so the others are c1 to c49 for 50 columns.
void measure_columns(int columns) {
    Server server;
    server.call("table_define", table_definition("wide", columns));
    int rounds = 0;
    // `first_id` is a copy, and has to be: the caller passes `rounds`, which goes up with each row
    // while the loop runs.
    const auto upsert = [&](int first_id) {
        Json rows = Json::array();
        for (int id = first_id; id < first_id + 100; ++id) {
            rows.push_back({{"id", id}});
            for (int c = 1; c < columns; ++c) rows.back()[fmt::format("c{}", c)] = fmt::format("value {}", c);
            rows.back()["c1"] = ++rounds;
        }
        server.call("table_upsert", {{"table", "wide"}, {"key_columns", {"id"}}, {"rows", rows}});
    };
    // `rounds` has counted 100 rows after each call, so it is also the next free id: the calls
    // begin at 0, 100, 200 and so on.
    print_row(fmt::format("table_upsert, 100 new rows of {} columns", columns), repeat(5, [&] { upsert(rounds); }));
    // Writes the ids 0 to 99 again. c1 takes the next number of the counter, which no row has had,
    // and the other columns keep their values, so one field changes in each row.
    print_row("the same with one change in each row", repeat(5, [&] { upsert(0); }));
}

void measure_policy(int count) {
    Server server(Environment{{"CORE_DEFAULT_RIGHTS", "read,write,schema,govern"}});
    Json rules;
    for (int i = 0; i < count; ++i) {
        const auto name = fmt::format("t{}", i);
        server.call("table_define", table_definition(name));
        rules[name] = {{"rows", "id > 0"}, {"columns", {{"id", "allow"}, {"c1", {{"mask", "initial"}}}}}};
    }
    // The second version is a draft, because one in force is not tested again.
    Store store(server.data(), "default", test::kMasterKey);
    with_writer(store, "bench", [&](db::Connection& db) {
        // Both versions are written straight into the store with the same rules, as ?1 stands for
        // one text used twice. Version 1 is in force and version 2 is the latest.
        db.run(
            "INSERT INTO _tavro_policies(name,kind,principal,active_version,latest_version) "
            "VALUES('bench','team','Bench',1,2)");
        db.run(
            "INSERT INTO _tavro_policy_versions(name,version,text,spec,status) "
            "VALUES('bench',1,'',?1,'active'),('bench',2,'',?1,'draft')",
            json_text({{"tables", rules}}));
    });
    int defined = 0;
    print_row(fmt::format("policy_test, a policy over {} tables", count), repeat(5, [&] {
                  server.call("policy_test", {{"name", "bench"}});
              }));
    // Each call defines a table with a new name, so it creates one and does not change one. This
    // comes after policy_test, which thus meets only the tables that the policy names.
    print_row(fmt::format("table_define, a policy over {} tables", count),
              repeat(5, [&] { server.call("table_define", table_definition(fmt::format("new{}", ++defined))); }));
}

// The query reads t1, so at least two tables are needed. The two loads only bring the server into
// use and their times are dropped.
void measure_idle_memory(int tables) {
    Server server;
    for (int i = 0; i < tables; ++i) server.call("table_define", table_definition(fmt::format("t{}", i)));
    load(server.port(), tool_call("sql_query", {{"sql", "SELECT * FROM t1 WHERE id=1"}}), 64, 2s);
    load(server.port(), tool_call("workspace_describe", Json::object()), 8, 1s);
    print_memory(fmt::format("memory after use by 64 callers, {} tables", tables), server.pid(), "VmRSS");
    // The server gets no requests in this time, so the second figure shows how much of the memory
    // it gives back by itself.
    std::this_thread::sleep_for(25s);
    print_memory("the same 25 seconds later", server.pid(), "VmRSS");
}

}  // namespace

// Each call starts a server of its own, so one size leaves nothing behind for the next. Within a
// pair the size grows about tenfold, and for the rows a hundredfold.
void measure_sizes() {
    for (const int rows : {10'000, 1'000'000}) measure_rows(rows);
    for (const int columns : {50, 498}) measure_columns(columns);
    for (const int tables : {20, 200}) measure_policy(tables);
    for (const int tables : {26, 260}) measure_idle_memory(tables);
}

}  // namespace tavro::bench
