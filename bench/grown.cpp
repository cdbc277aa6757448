// Everyday work in a workspace after years of use, beside the same work in a fresh one. It has a tenth of what a large
// organisation gathers in five years; TAVRO_BENCH_GROWTH=10 makes all of it.

#include <array>
#include <cstdlib>

#include "bench.h"
#include "support/agent.h"
#include "support/writeback_spec.h"

namespace tavro::bench {

namespace {

// Sizes of one workspace, read by Workspace when it defines and fills itself. There must be at
// least one table, because any_table() takes the remainder by their number.
struct Amounts {
    int tables, rows;  // of each of the tables
    int large_rows, synced_rows;
    int connectors, views, questions, checks, people, policies;
    int runs, entries, results;  // in all
};

// One of each is the least that the operations need: they name t0, view0, policy0 and person0 in
// both workspaces.
constexpr Amounts kFresh{.tables = 1,
                         .rows = 10,
                         .large_rows = 10,
                         .synced_rows = 10,
                         .connectors = 1,
                         .views = 1,
                         .questions = 1,
                         .checks = 1,
                         .people = 1,
                         .policies = 1,
                         .runs = 10,
                         .entries = 10,
                         .results = 10};

// Expects a growth of 1 or more. The rows of a numbered table stay at 30,000 whatever the growth;
// the number of tables grows instead. The policies are one and a half per step, rounded up: 2 for
// a growth of 1, and 15 for 10.
constexpr Amounts grown(int growth) {
    return {.tables = 28 * growth,
            .rows = 30'000,
            .large_rows = 60'000 * growth,
            .synced_rows = 100'000 * growth,
            .connectors = 5 * growth,
            .views = 20 * growth,
            .questions = 30 * growth,
            .checks = 10 * growth,
            .people = 6 * growth,
            .policies = (3 * growth + 1) / 2,
            .runs = 200'000 * growth,
            .entries = 100'000 * growth,
            .results = 100'000 * growth};
}

std::string numbered(std::string_view name, int number) { return fmt::format("{}{}", name, number); }

// The members of the team "Team <number>" see the first rows of every third table.
Json policy(int number, const Amounts& amounts) {
    // With 28 tables, policy 1 covers t1, t4 and so on up to t25. Policy 0 covers t0, which
    // history_of_member() relies on. Policies 0 and 3 cover the same tables.
    Json tables;
    for (int i = number % 3; i < amounts.tables; i += 3)
        tables[numbered("t", i)] = {{"rows", "id <= 1000"},
                                    {"columns", {{"id", "allow"}, {"c1", {{"mask", "initial"}}}, {"c2", "allow"}}}};
    return {{"name", numbered("policy", number)},
            {"kind", "team"},
            {"principal", numbered("Team ", number)},
            {"text", "What the team may read"},
            {"spec", {{"tables", tables}}}};
}

// A server with its content. The server is a member and so runs before the constructor's body,
// which first defines everything through the server's tools and then writes the many rows directly
// into its store.
struct Workspace {
    Workspace(std::string_view name, const Amounts& amounts) : name(name), amounts(amounts) {
        define_all();
        fill();
    }

    // The tables come first, because the views, questions, checks and policies name them. No such
    // definition names "letters", so the measurement of table_drop can remove it without touching
    // any of them.
    void define_all() {
        for (int i = 0; i < amounts.tables; ++i) server.call("table_define", table_definition(numbered("t", i)));
        server.call("table_define", table_definition("letters"));
        for (int i = 0; i < amounts.connectors; ++i) define_connector(i);
        for (int i = 0; i < amounts.views; ++i) define_view(numbered("view", i));
        for (int i = 0; i < amounts.questions; ++i)
            server.call("question_define", {{"name", numbered("question", i)},
                                            {"base", "SELECT * FROM " + any_table(i)},
                                            {"measures", {{"total", "count(c2)"}}},
                                            {"dimensions", {"c2"}}});
        for (int i = 0; i < amounts.checks; ++i)
            server.call("check_define", {{"name", numbered("check", i)},
                                         {"sql", fmt::format("SELECT id FROM {} WHERE id<0", any_table(i))},
                                         {"severity", "error"}});
        // The team is put in place before the policy that names it. "Team%20" in the path is the
        // same name as "Team " in the policy, encoded for a URL.
        for (int i = 0; i < amounts.policies; ++i) {
            const auto team = Json{{"members", {numbered("person", i) + "@example.com"}}};
            send("PUT", "/admin/teams/" + numbered("Team%20", i), team);
            approve(request_policy(i));
        }
    }

    void define_connector(int number) {
        auto spec = test::connector_spec();
        spec["streams"] = {test::stream_spec(numbered("records", number))};
        // Only crm0 gets the stream for writing back; the outbox entries in fill() name that
        // connector. Connectors defined during the measurements have numbers above 1000 and so
        // never get it.
        if (number == 0) spec["streams"].push_back(test::writeback_stream_spec());
        for (auto& stream : spec["streams"]) stream["schedule"] = {{"every_minutes", 60}};
        server.call("connector_define", {{"name", numbered("crm", number)}, {"spec", spec}});
    }

    // Each call moves on to the next table: with 28 tables the first view reads t1, and the 28th
    // reads t0 again.
    void define_view(const std::string& view) {
        const auto sql = fmt::format("SELECT c2, count(*) AS n FROM {} GROUP BY c2", any_table(++defined));
        server.call("view_define", {{"name", view}, {"sql", sql}});
    }

    // Gives what a person then decides on.
    Json request_policy(int number) {
        // The policy is proposed, tested and then put up for activation, in this order. The last
        // answer holds the link, the policy's name and the version that approve() reads.
        const auto proposal = policy(number, amounts);
        const Json name = {{"name", proposal["name"]}};
        server.call("policy_propose", proposal);
        server.call("policy_test", name);
        return server.call("policy_request_activation", name);
    }

    void approve(const Json& request) {
        // The token is what follows the last slash of the link. The version goes back as it came
        // with the request.
        const auto link = request["approval_link"].get<std::string>();
        send("POST", fmt::format("/admin/policies/{}/approve", request["policy"].get<std::string>()),
             {{"version", request["version"]}, {"token", link.substr(link.rfind('/') + 1)}});
    }

    // The tables' triggers write three history entries for each row.
    void fill() {
        // Opens the data folder of the running server a second time, so that SQL can write the
        // rows in bulk instead of one tool call for each batch.
        Store store(server.data(), "default", test::kMasterKey);
        // Runs an INSERT that selects from n, whose column i counts from 1 to count. The LIMIT is
        // what ends the recursion, which has no other condition to stop it.
        const auto add = [&](const std::string& insert, int count) {
            with_writer(store, "bench", [&](db::Connection& db) {
                db.run("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n LIMIT ?) " + insert, count);
            });
        };
        const auto add_rows = [&](const std::string& table, const std::string& columns, const std::string& values,
                                  int count) {
            add(fmt::format("INSERT INTO {}({}) SELECT {} FROM n", table, columns, values), count);
        };
        const auto change = [&](const std::string& assignment) {
            with_writer(store, "bench", [&](db::Connection& db) { db.run("UPDATE " + assignment); });
        };
        for (int i = 0; i < amounts.tables; ++i) {
            // c2 takes at most 100 different values, so a view that groups by it has 100 groups in
            // the grown workspace and 10 in the fresh one, however many rows lie beneath.
            add_rows(any_table(i), "id, c1, c2", "i, 'value '||i, i%100", amounts.rows);
            change(any_table(i) + " SET c2=c2+1, c3='changed'");
        }
        // SQLite's printf repeats the character as often as the precision says, so each row holds
        // 4000 letters. The 60,000 rows of a growth of 1 come to 240 million characters.
        add_rows("letters", "id, c1, c2", "i, printf('%.*c', 4000, 'x'), i%100", amounts.large_rows);
        change("letters SET c2=c2+1, c3='changed'");
        // The id and the source's id are both 'k' with the row's number. The outbox entries below
        // use the same keys, and as there are no more entries than synced rows, each names a row
        // that exists.
        add_rows("items", "id, name, size, _source_id, _connection", "'k'||i, 'value '||i, i, 'k'||i, 'default'",
                 amounts.synced_rows);
        change("items SET name=name||'.', size=size+1");
        // Sets the state directly, with the approved hash equal to the present one, in place of an
        // approval. It comes after the rows of items have been added and changed.
        change("_tavro_writeback SET state='on', approved_hash=hash");

        // n counts from 1 but the people from 0, hence i-1. The addresses have to match those that
        // define_all() puts into the teams.
        add_rows("_tavro_people", "email, rights", R"('person'||(i-1)||'@example.com', '["read"]')", amounts.people);
        // Both names use the same remainder, because connector crm3 has the stream records3 and
        // not records2.
        add_rows("_tavro_connector_runs", "connector, stream, version, dry_run, status, connection",
                 fmt::format("'crm'||(i%{0}), 'records'||(i%{0}), 1, 0, 'ok', 'default'", amounts.connectors),
                 amounts.runs);
        add_rows("_tavro_outbox",
                 "table_name, connector, stream, connection, op, row_key, payload, idempotency_key, status",
                 R"('items', 'crm0', 'items', 'default', 'update', json_array('k'||i, 'default'),
                    '{"values":{},"changes":{"before":{},"after":{}}}', i, 'done')",
                 amounts.entries);
        // The first check failed at each run, and the others have run since.
        add_rows("_tavro_check_results", "check_name, ok, violations, columns_read",
                 fmt::format("'check'||((i-1)*{0}/{1}), (i-1)*{0}/{1}>0, 1, '[]'", amounts.checks, amounts.results),
                 amounts.results);
    }

    // Wraps around, so any number gives an existing table: with 28 tables 30 gives t2, and in the
    // fresh workspace every number gives t0.
    std::string any_table(int number) const { return numbered("t", number % amounts.tables); }

    // Paths under /local take the service token, all others the admin token. Any status but 200
    // throws, so a refused request ends the run instead of being timed as a quick one.
    net::Response send(const std::string& method, const std::string& path, const Json& body = Json::object()) {
        const auto token = path.starts_with("/local") ? test::kServiceToken : test::kAdminToken;
        auto answer = server.send(method, path, token, json_text(body));
        if (answer.status != 200) throw Error(answer.body);
        return answer;
    }

    std::string name;
    Amounts amounts;
    // The ticks of the write-back are set a day apart, so that they stay out of the measurements.
    Server server{Environment{{"CORE_DEFAULT_RIGHTS", "read,write,schema,govern,push,destructive"},
                              {"TAVRO_WRITEBACK_TICK_MS", "86400000"}}};
    // Counts on through the life of the workspace and is shared by tables, views and connectors,
    // so a name made from it is not used twice for the same kind.
    int defined = 0;
};

// Times the approval alone. The proposal, its test and the request are made anew before each of
// the three runs, but outside the measured span.
Timing approvals(Workspace& workspace) {
    return collect(3, [&] {
        const auto request = workspace.request_policy(0);
        const auto begin = std::chrono::steady_clock::now();
        workspace.approve(request);
        return std::chrono::steady_clock::now() - begin;
    });
}

// Row 7 exists in both workspaces, as the smaller has 10 rows. How many writes are timed depends
// on how long the drop takes; if it ends within the first wait of repeat_beside(), there are none
// and the percentiles are 0.
Timing writes_beside(Workspace& workspace, const std::string& drop, const Json& dropped) {
    auto& server = workspace.server;
    return repeat_beside([&] { server.call(drop, dropped); },
                         [&] {
                             server.call("sql_execute", {{"sql", "UPDATE t0 SET c2=c2+1 WHERE id=7"}});
                         });
}

// Nearly all that others changed lies outside the member's rows.
Json history_of_member(Workspace& workspace) {
    // person0 belongs to Team 0, whose policy shows the rows of t0 up to id 1000: all 10 in the
    // fresh workspace, 1000 of 30,000 in the grown one.
    test::Agent member(workspace.server, "person0@example.com");
    auto answer = member.call("table_history", {{"table", "t0"}});
    if (!answer.is_object()) throw Error(json_text(answer));
    return answer;
}

// A plain function pointer keeps the table constexpr. The lambdas in it can therefore capture
// nothing, and reach all their state through the workspace.
struct Operation {
    std::string_view name;
    Timing (*measure)(Workspace&);
};

template <typename Body>
Timing thrice(Body&& body) {
    return repeat(3, body);
}

// clang-format off
constexpr Operation kOperations[] = {
    {"table_define", [](Workspace& w) {
        // What an operation defines stays, so the later ones meet three more tables, views and
        // connectors in both workspaces.
        return thrice([&] { w.server.call("table_define", table_definition(numbered("new", ++w.defined))); }); }},
    {"view_define", [](Workspace& w) { return thrice([&] { w.define_view(numbered("new_view", ++w.defined)); }); }},
    {"connector_define", [](Workspace& w) { return thrice([&] { w.define_connector(1000 + ++w.defined); }); }},
    {"approving a policy", approvals},
    {"workspace_health", [](Workspace& w) {
        return thrice([&] { w.server.call("workspace_health", Json::object()); }); }},
    {"/admin/overview", [](Workspace& w) { return thrice([&] { w.send("GET", "/admin/overview"); }); }},
    {"/local/overview", [](Workspace& w) { return thrice([&] { w.send("GET", "/local/overview"); }); }},
    {"table_describe, large rows", [](Workspace& w) {
        return thrice([&] { w.server.call("table_describe", {{"table", "letters"}}); }); }},
    {"workspace_describe", [](Workspace& w) {
        return thrice([&] { w.server.call("workspace_describe", Json::object()); }); }},
    {"connector_write_status", [](Workspace& w) {
        return thrice([&] { w.server.call("connector_write_status", Json::object()); }); }},
    {"outbox_list", [](Workspace& w) { return thrice([&] { w.server.call("outbox_list", Json::object()); }); }},
    {"connector_run_list", [](Workspace& w) {
        return thrice([&] { w.server.call("connector_run_list", Json::object()); }); }},
    {"table_history of a member", [](Workspace& w) { return thrice([&] { history_of_member(w); }); }},
    {"writes beside a view_drop", [](Workspace& w) { return writes_beside(w, "view_drop", {{"name", "view0"}}); }},
    {"writes beside a table_drop", [](Workspace& w) {
        // Has to come after "table_describe, large rows", which reads the table that is dropped
        // here. Like the view_drop above, it can run only once in a workspace.
        return writes_beside(w, "table_drop", {{"table", "letters"}}); }},
};
// clang-format on

}  // namespace

// Both workspaces are complete, with their servers running, before the first operation is timed.
void measure_grown() {
    const char* growth = std::getenv("TAVRO_BENCH_GROWTH");
    std::array<Workspace, 2> workspaces{Workspace("fresh", kFresh),
                                        Workspace("grown", grown(growth ? std::atoi(growth) : 1))};
    // The operations form the outer loop, so that the fresh and the grown figure of each stand on
    // neighbouring lines.
    for (const auto& [operation, measure] : kOperations)
        for (auto& workspace : workspaces)
            print_row(fmt::format("{}, {}", operation, workspace.name), measure(workspace));
    // These sizes are taken after all operations, so they include what those defined and lack what
    // they dropped.
    for (auto& workspace : workspaces) {
        const auto answer = workspace.server.call("workspace_describe", Json::object());
        fmt::print("{:<52} {:>12}\n", "characters of workspace_describe, " + workspace.name, json_text(answer).size());
        const auto changes = history_of_member(workspace)["changes"].size();
        fmt::print("{:<52} {:>12}\n", "changes in table_history of a member, " + workspace.name, changes);
    }
}

}  // namespace tavro::bench
