// Starts the server and measures it from outside. Prints a table; fails nothing.

#include <fmt/format.h>
#include <signal.h>

#include <fstream>

#include "load.h"
#include "policy/masks.h"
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
    const auto upsert = [&] {
        // Every value differs from the stored one, so all of it goes into the history.
        for (auto& row : rows)
            for (int c = 1; c < 10; ++c) row[fmt::format("c{}", c)].get_ref<std::string&>() += '.';
        return tool_call("table_upsert", {{"table", "items"}, {"key_columns", {"id"}}, {"rows", rows}});
    };
    once(upsert());
    print_row("table_upsert, 1,000 rows of 10 columns", bench::repeat(1s, [&] { once(upsert()); }));

    const auto query = tool_call("sql_query", {{"sql", "SELECT * FROM items WHERE id = ?"}, {"params", {7}}});
    print_row("sql_query, one row by key", bench::load(port, query, 1, 1s));
    print_row("sql_query, 32 connections", bench::load(port, query, 32, 2s));
    print_row(
        "tools/list",
        bench::load(port, bench::http_request("POST", "/mcp", test::kServiceToken, R"({"id":1,"method":"tools/list"})"),
                    1, 1s));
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
    fmt::print("\nmemory: {:.1f} MB idle, {:.1f} MB at most\n", idle, memory(server.pid(), "VmHWM"));
}
