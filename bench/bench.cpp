// Starts the server and measures it from outside. Prints a table; fails nothing.

#include <fmt/format.h>
#include <signal.h>

#include <fstream>

#include "load.h"
#include "policy/masks.h"
#include "store/registry.h"
#include "support/server.h"
#include "transforms/packs.h"
#include "transforms/script_functions.h"

namespace {

using namespace tavro;
using namespace std::chrono_literals;

void print_row(std::string_view what, const bench::Timing& timing) {
    fmt::print("{:<44} {:>12.0f} {:>12.3f} {:>12.3f}\n", what, timing.per_second(), timing.percentile(50),
               timing.percentile(99));
}

// A value of the process's status, in MB.
double memory(pid_t pid, const std::string& name) {
    std::ifstream status(fmt::format("/proc/{}/status", pid));
    std::string word;
    double kilobytes = 0;
    while (status >> word && word != name + ":") {
    }
    status >> kilobytes;
    return kilobytes / 1024;
}

void make_tables(Store& store, int count) {
    with_writer(store, "bench", [&](db::Connection& db) {
        for (int i = 0; i < count; ++i)
            db.run(fmt::format("CREATE TABLE IF NOT EXISTS t{}(id INTEGER PRIMARY KEY, a, b, c, d, e, f, g, h)", i));
    });
}

void measure_store(const std::filesystem::path& folder) {
    Store store(folder, "default", test::kMasterKey, script_functions());
    make_tables(store, 150);
    print_row("open a reader (150 tables)", bench::repeat(500ms, [&] { store_reader(store); }));
    print_row("one small write", bench::repeat(500ms, [&] {
                  with_writer(store, "bench", [](db::Connection& db) { db.run("INSERT INTO t0(a) VALUES('x')"); });
              }));
}

// The HTTP request of an agent's tool call.
std::string tool_call(const std::string& tool, const Json& arguments) {
    const Json message = {{"id", 1}, {"method", "tools/call"}, {"params", {{"name", tool}, {"arguments", arguments}}}};
    return bench::http_request("POST", "/mcp", test::kServiceToken, json_text(message));
}

Json thousand_rows() {
    Json rows = Json::array();
    for (int i = 0; i < 1000; ++i) {
        Json row = {{"id", i}};
        for (int c = 1; c < 10; ++c) row[fmt::format("c{}", c)] = fmt::format("value {} of {}", c, i);
        rows.push_back(std::move(row));
    }
    return rows;
}

void measure_agents(int port) {
    const auto once = [&](const std::string& request) { bench::load(port, request, 1, 1ms); };
    Json columns = {{{"name", "id"}, {"type", "integer"}}};
    for (int c = 1; c < 10; ++c) columns.push_back({{"name", fmt::format("c{}", c)}});
    once(tool_call("table_define", {{"name", "items"}, {"columns", columns}, {"primary_key", {"id"}}}));
    Json rows = thousand_rows();
    // Each request changes the rows of the one before.
    const auto measure_upserts = [&](const char* what, const std::function<void(Json & row)>& change) {
        std::vector<std::string> requests(20);
        for (auto& request : requests) {
            for (auto& row : rows) change(row);
            request = tool_call("table_upsert", {{"table", "items"}, {"key_columns", {"id"}}, {"rows", rows}});
        }
        auto next = requests.begin();
        print_row(what, bench::repeat(20, [&] { once(*next++); }));
    };
    measure_upserts("table_upsert, 1,000 new rows of 10 columns",
                    [](Json& row) { row["id"] = row["id"].get<int>() + 1000; });
    measure_upserts("table_upsert, 9,000 changed values", [](Json& row) {
        for (int c = 1; c < 10; ++c) row[fmt::format("c{}", c)].get_ref<std::string&>() += '.';
    });

    const auto query = tool_call("sql_query", {{"sql", "SELECT * FROM items WHERE id = ?"}, {"params", {1007}}});
    print_row("sql_query, one row by key", bench::load(port, query, 1, 1s));
    print_row("sql_query, 32 connections", bench::load(port, query, 32, 2s));
    print_row(
        "tools/list",
        bench::load(port, bench::http_request("POST", "/mcp", test::kServiceToken, R"({"id":1,"method":"tools/list"})"),
                    1, 1s));
}

// 100,000 lines of 10 columns, 25 MB, with keys in no order.
std::string large_csv() {
    std::string csv = "id;day;amount;quantity;paid;client;city;note;at;product\n";
    for (int i = 0; i < 100'000; ++i) {
        csv += fmt::format(
            "k-{};{}/03/2024;1 234,{};{};yes;Client number {} of a company with a long name;Saint-Germain-en-Laye {};a "
            "remark on line {} that somebody wrote by hand, and some more text;2024-03-05 14:30:00;product {} of the "
            "catalogue\n",
            i * 7919L % 100'003, 1 + i % 28, 10 + i % 90, i % 50, i, i, i, i);
    }
    return csv;
}

void measure_imports(test::ServerProcess& server) {
    const auto call = [&](const std::string& tool, const Json& arguments) {
        const Json message = {
            {"id", 1}, {"method", "tools/call"}, {"params", {{"name", tool}, {"arguments", arguments}}}};
        const auto answer = server.send("POST", "/mcp", test::kServiceToken, json_text(message));
        return parse_json(answer.body).value()["result"]["structuredContent"];
    };
    Json columns = Json::array();
    for (const auto& [name, type] : {std::pair{"id", "text"},
                                     {"day", "date"},
                                     {"amount", "real"},
                                     {"quantity", "integer"},
                                     {"paid", "boolean"},
                                     {"client", "text"},
                                     {"city", "text"},
                                     {"note", "text"},
                                     {"at", "datetime"},
                                     {"product", "text"}})
        columns.push_back({{"name", name}, {"type", type}});
    call("table_define", {{"name", "sales"}, {"columns", columns}, {"primary_key", {"id"}}});
    const auto url = call("file_upload_request", {{"name", "sales"}})["upload_url"].get<std::string>();
    const auto csv = large_csv();
    print_row(fmt::format("upload of {} MB", csv.size() / 1'000'000), bench::repeat(1ms, [&] {
                  net::HttpClient().send({.method = "PUT", .url = url + "?name=sales.csv", .headers = {}, .body = csv});
              }));
    for (const bool dry_run : {true, false}) {
        const Json import = {{"file", "sales.csv"}, {"table", "sales"}, {"key_columns", {"id"}}, {"dry_run", dry_run}};
        print_row(dry_run ? "import of that file, dry run" : "import of that file, with history",
                  bench::repeat(1ms, [&] { call("import_run", import); }));
    }
}

// Twenty tables, one of them with a million rows, and a policy for the person that everything is measured with.
void make_policy_tables(Store& store) {
    with_writer(store, "bench", [&](db::Connection& db) {
        for (int i = 0; i < 20; ++i) {
            db.run(fmt::format("CREATE TABLE p{}(id INTEGER PRIMARY KEY, a, b, c)", i));
            db.run("INSERT INTO _tavro_tables(name,kind) VALUES(?,'table')", fmt::format("p{}", i));
        }
        db.run(
            "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n LIMIT 1000000) "
            "INSERT INTO p0 SELECT i, 'value '||i, i%7, i FROM n");
    });
}

void put_policy_in_force(Store& store) {
    const Json rule = {{"rows", "id > 0"},
                       {"columns", {{"id", "allow"}, {"a", "allow"}, {"b", {{"mask", "initial"}}}}}};
    Json tables;
    for (int i = 0; i < 20; ++i) tables[fmt::format("p{}", i)] = rule;
    with_writer(store, "bench", [&](db::Connection& db) {
        db.run("INSERT INTO _tavro_team_members VALUES('Bench',?)", kLocalOwner);
        db.run("INSERT INTO _tavro_policies(name,kind,principal,active_version) VALUES('bench','team','Bench',1)");
        db.run("INSERT INTO _tavro_policy_versions(name,version,text,spec,status) VALUES('bench',1,'',?,'active')",
               json_text({{"tables", tables}}));
    });
}

void measure_policies(int port, const std::filesystem::path& folder) {
    Store store(folder, "default", test::kMasterKey);
    make_policy_tables(store);
    const auto one_row = tool_call("sql_query", {{"sql", "SELECT id, a, b FROM p1 WHERE id = 7"}});
    const auto scan = tool_call("sql_query", {{"sql", "SELECT count(a), max(a) FROM p0"}});
    print_row("scan of 1,000,000 rows", bench::load(port, scan, 1, 2s));
    put_policy_in_force(store);
    print_row("the same under a policy", bench::load(port, scan, 1, 2s));
    print_row("sql_query under a policy, 20 tables", bench::load(port, one_row, 1, 1s));
}

void measure_masks(const std::filesystem::path& folder) {
    Store store(folder, "masks", test::kMasterKey, script_functions());
    pack_set(store, "anonymization", true, std::vector<std::string>{"policy"}, "bench");
    auto db = store_reader(store);
    db.spent();
    install_policy_functions(store, *db, "");
    const auto count = [&](std::string_view expression) {
        return bench::repeat(500ms, [&] {
            db->count(
                fmt::format("WITH n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<10000) "
                            "SELECT count({}) FROM n",
                            expression));
        });
    };
    print_row("10,000 values", count("'name '||i"));
    print_row("10,000 values through a pack's mask", count("tavro_mask_x_anonymization__keep_first('name '||i, 3)"));
}

}  // namespace

int main() {
    fmt::print("{:<44} {:>12} {:>12} {:>12}\n", "", "per second", "median ms", "99 % ms");
    const test::TempFolder data;
    measure_store(data.path());
    measure_masks(data.path());

    const test::Environment environment = {
        {"TAVRO_DATA_DIR", data.path()}, {"CORE_LOCAL", "1"}, {"CORE_DEFAULT_RIGHTS", "read,write,schema"}};
    print_row("start to healthy", bench::repeat(2s, [&] { test::ServerProcess(environment).healthy(); }));

    test::ServerProcess server(environment);
    server.healthy();
    const double idle = memory(server.pid(), "VmRSS");
    print_row("/health, 64 connections", bench::load(server.port(), bench::http_request("GET", "/health", ""), 64, 2s));
    measure_agents(server.port());
    measure_imports(server);
    measure_policies(server.port(), data.path());
    fmt::print("\nmemory: {:.1f} MB idle, {:.1f} MB at most\n", idle, memory(server.pid(), "VmHWM"));
}
