// Policies whose rules look something up in one table, for each of 2,000,000 rows of another with a long history.

#include "bench.h"
#include "catalog/history.h"
#include "support/agent.h"
#include "transforms/packs.h"
#include "transforms/script_functions.h"

namespace tavro::bench {

namespace {

// Builds a folder with customers, orders and one policy per team, then starts a server on it and
// times what those policies cost. All the data is written through a Store that prepare closes
// before the server opens the same folder. The first timing must be the wait until a member can
// read, because the later calls need policies that are already checked. The region numbers made in
// fill run from 0 to 15, so they have to agree with kTeams.
constexpr int kTeams = 16;

std::string team_name(int team) { return fmt::format("Team {}", team); }

// Each team sees the orders of one region: 400,000 customers over 16 regions make 25,000
// customers, and at five orders each 125,000 of the 2,000,000 rows.
Json policy_of(int team) {
    const auto rule = fmt::format("customer IN (SELECT id FROM main.customers WHERE region='region {}')", team);
    const Json columns = {{"id", "allow"},
                          {"customer", "allow"},
                          {"buyer", {{"mask", "initial"}}},
                          {"email", {{"mask", "anonymization.keep_first"}, {"args", {3}}}},
                          {"total", "allow"},
                          {"note", "allow"}};
    return {{"tables", {{"orders", {{"rows", rule}, {"columns", columns}}}}}};
}

void fill(db::Connection& db) {
    db.batch(R"(
        CREATE TABLE customers(id INTEGER PRIMARY KEY, region TEXT);
        CREATE TABLE orders(id INTEGER PRIMARY KEY, customer INTEGER, buyer TEXT, email TEXT, total INTEGER, note TEXT);
        INSERT INTO _tavro_tables(name,kind) VALUES('customers','table'),('orders','table');
        WITH n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n LIMIT 400000)
            INSERT INTO customers SELECT i, 'region '||(i%16) FROM n;)");
    // Created before the orders are inserted, so that the inserts and the updates below fire them.
    create_history_triggers(db, "orders");
    db.batch(R"(
        WITH n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n LIMIT 2000000)
            INSERT INTO orders SELECT i, i*7919%400000+1, 'Buyer '||i, 'buyer'||i||'@example.com', i%977, '' FROM n;
        UPDATE orders SET total=total+1 WHERE id%11=0;)");
    // 7919 shares no factor with 3000, so the 6000 updates hit each id from 1 to 3000 exactly
    // twice: i=0 and i=3000 both change id 1. The note takes i, so it differs each time.
    for (int i = 0; i < 6000; ++i)
        db.run("UPDATE orders SET total=total+1, note='note '||?1 WHERE id=?1*7919%3000+1", i);
}

// As an upgrade leaves it, which has all policies checked again.
void prepare(const std::filesystem::path& folder) {
    Store store(folder, "default", test::kMasterKey, script_functions());
    with_writer(store, "bench", fill);
    // Switched on before the policies are made, as their email column names a mask of this pack.
    pack_set(Caller::administrator(store), "anonymization", true, std::vector<std::string>{"policy"});
    const test::Workspace space(store);
    for (int team = 0; team < kTeams; ++team) {
        with_writer(store, "bench",
                    [&](db::Connection& db) { db.run("INSERT INTO _tavro_teams(name) VALUES(?)", team_name(team)); });
        space.policy(fmt::format("policy {:02}", team), "team", team_name(team), json_text(policy_of(team)));
    }
    // The member joins Team 15, the last one to get a policy, and so sees the customers whose id
    // leaves 15 when divided by 16.
    space.join_team(team_name(kTeams - 1), "member@example.com");
}

}  // namespace

void measure_look_ups() {
    const test::TempFolder folder;
    prepare(folder.path());
    Server server({{"TAVRO_DATA_DIR", folder.path()}, {"CORE_DEFAULT_RIGHTS", "read,schema,govern"}});
    const auto call = [&](const std::string& person, const std::string& tool, const Json& arguments) {
        auto answer = test::Agent(server, person).call(tool, arguments);
        // A string is a refusal. Throwing keeps a refused call from being timed as a quick one.
        if (answer.is_string()) throw Error(std::string(answer.text()));
        return answer;
    };
    // Goes round call on purpose: a refusal here means "not yet" and must not throw. The loop
    // below asks every 10 ms, which is also how fine its figure is.
    const auto is_checked = [&] {
        const Json query = {{"sql", "SELECT id FROM orders LIMIT 1"}};
        return test::Agent(server, "member@example.com").call("sql_query", query).is_object();
    };
    print_row("until a member reads the table after an upgrade", repeat(1, [&] {
                  while (!is_checked()) std::this_thread::sleep_for(10ms);
              }));
    print_row("50 changes of the table for a member", repeat(2s, [&] {
                  call("member@example.com", "table_history", {{"table", "orders"}});
              }));
    // Proposes for Team 1 the same spec that prepare gave it under this name. It has to come
    // before policy_test, which is called with that name.
    call("boss@example.com", "policy_propose",
         {{"name", "policy 01"},
          {"kind", "team"},
          {"principal", team_name(1)},
          {"text", "The team sees the orders of its region"},
          {"spec", policy_of(1)}});
    print_row("policy_test", repeat(3, [&] { call("boss@example.com", "policy_test", {{"name", "policy 01"}}); }));
    print_row("adding a column under 16 policies", repeat(1, [&] {
                  const Json column = {{"name", "another"}};
                  call("boss@example.com", "table_define", {{"name", "orders"}, {"columns", {column}}});
              }));
}

}  // namespace tavro::bench
