// Reads under an access policy, and the masks of a pack.

#include "bench.h"
#include "policy/masks.h"
#include "store/registry.h"
#include "transforms/packs.h"
#include "transforms/script_functions.h"

namespace tavro::bench {

namespace {

// Twenty tables, one of them with a million rows, and a policy for the person that everything is measured with.
void make_policy_tables(Store& store) {
    with_writer(store, "bench", [&](db::Connection& db) {
        for (int i = 0; i < 20; ++i) {
            db.run(fmt::format("CREATE TABLE p{}(id INTEGER PRIMARY KEY, a, b, c)", i));
            // The tables are made by plain SQL and not by table_define, so their entries in
            // _tavro_tables are written here as well.
            db.run("INSERT INTO _tavro_tables(name,kind) VALUES(?,'table')", fmt::format("p{}", i));
        }
        // Only p0 gets rows, with ids from 1 to 1,000,000. The tables p1 to p19 stay empty and add
        // to the number of tables under the policy.
        db.run(
            "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n LIMIT 1000000) "
            "INSERT INTO p0 SELECT i, 'value '||i, i%7, i FROM n");
    });
}

// The team and its member come first, since the policy is given to the team by its name. All
// twenty tables share one rule.
void put_policy_in_force(Store& store) {
    // Each id is above 0, so the condition has to be applied but removes no row: the scan gives
    // the same figures with the policy and without it.
    const Json rule = {{"rows", "id > 0"},
                       {"columns", {{"id", "allow"}, {"a", "allow"}, {"b", {{"mask", "initial"}}}}}};
    Json tables;
    for (int i = 0; i < 20; ++i) tables[fmt::format("p{}", i)] = rule;
    const test::Workspace space(store);
    space.join_team("Bench", kLocalOwner);
    space.policy("bench", "team", "Bench", json_text({{"tables", tables}}));
}

}  // namespace

// The server and this Store work on the same data folder. The plain scan has to be measured before
// put_policy_in_force, because the policy stays in force for all the rows after it.
void measure_policies() {
    Server server;
    const int port = server.port();
    Store store(server.data(), "default", test::kMasterKey);
    make_policy_tables(store);
    // The key lies well inside the ids of p0, so this call finds one row among the million.
    const auto by_key = tool_call("sql_query", {{"sql", "SELECT id, a FROM p0 WHERE id = ?"}, {"params", {700'007}}});
    const auto one_row = tool_call("sql_query", {{"sql", "SELECT id, a, b FROM p1 WHERE id = 7"}});
    // Column a has no index, so max(a) has to visit every row.
    const auto scan = tool_call("sql_query", {{"sql", "SELECT count(a), max(a) FROM p0"}});
    print_row("scan of 1,000,000 rows", load(port, scan, 1, 2s));
    put_policy_in_force(store);
    print_row("the same under a policy", load(port, scan, 1, 2s));
    print_row("sql_query under a policy, 20 tables", load(port, one_row, 1, 1s));
    print_row("one of 1,000,000 rows by key under a policy", load(port, by_key, 1, 1s));
    print_row("the same, 32 connections", load(port, by_key, 32, 2s));
}

// The pack is switched on before the policy functions are installed on the reader, since the
// second expression calls one of that pack's masks by name.
void measure_masks() {
    const test::TempFolder folder;
    Store store(folder.path(), "masks", test::kMasterKey, script_functions());
    pack_set(Caller::administrator(store), "anonymization", true, std::vector<std::string>{"policy"});
    auto db = store_reader(store);
    db.spent();
    install_policy_functions(store, *db, "");
    // Makes the numbers 1 to 10,000 without reading a table. Since count() takes the expression as
    // its argument, it is worked out for each number, and the difference between the two rows
    // printed below is the cost of the mask.
    const auto count = [&](std::string_view expression) {
        return repeat(500ms, [&] {
            db->count(
                fmt::format("WITH n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<10000) "
                            "SELECT count({}) FROM n",
                            expression));
        });
    };
    print_row("10,000 values", count("'name '||i"));
    print_row("10,000 values through a pack's mask", count("tavro_mask_x_anonymization__keep_first('name '||i, 3)"));
}

}  // namespace tavro::bench
