// The everyday calls of an agent: writing rows and reading one.

#include "bench.h"

namespace tavro::bench {

namespace {

// Gives the ids 0 to 999 and nine text columns, so each row has ten values.
Json thousand_rows() {
    Json rows = Json::array();
    for (int i = 0; i < 1000; ++i) {
        Json row = {{"id", i}};
        for (int c = 1; c < 10; ++c) row[fmt::format("c{}", c)] = fmt::format("value {} of {}", c, i);
        rows.push_back(std::move(row));
    }
    return rows;
}

}  // namespace

void measure_agents() {
    Server server;
    const int port = server.port();
    const auto once = [&](const std::string& request) { load(port, request, 1, 1ms); };
    server.call("table_define", table_definition("items"));
    Json rows = thousand_rows();
    // Each request changes the rows of the one before.
    const auto measure_upserts = [&](const char* what, const std::function<void(Json & row)>& change) {
        // All twenty bodies are built before the clock starts, so making the JSON is not part of
        // the timing. The rows are captured by reference and carry over from one measurement to
        // the next.
        std::vector<std::string> requests(20);
        for (auto& request : requests) {
            for (auto& row : rows) change(row);
            request = tool_call("table_upsert", {{"table", "items"}, {"key_columns", {"id"}}, {"rows", rows}});
        }
        auto next = requests.begin();
        // Each run uses up one request, so the repeat count must not exceed the size of the
        // vector.
        print_row(what, repeat(20, [&] { once(*next++); }));
    };
    // The first request holds the ids 1000 to 1999 and the twentieth 20000 to 20999, so no request
    // meets rows of an earlier one.
    measure_upserts("table_upsert, 1,000 new rows of 10 columns",
                    [](Json& row) { row["id"] = row["id"].get<int>() + 1000; });
    // The ids stay at 20000 to 20999, which exist by now, and nine cells in each of 1,000 rows
    // grow by a dot.
    measure_upserts("table_upsert, 9,000 changed values", [](Json& row) {
        for (int c = 1; c < 10; ++c) {
            auto& cell = row[fmt::format("c{}", c)];
            cell = cell.get<std::string>() + ".";
        }
    });

    // Row 1007 was written by the first upsert request.
    const auto query = tool_call("sql_query", {{"sql", "SELECT * FROM items WHERE id = ?"}, {"params", {1007}}});
    print_row("sql_query, one row by key", load(port, query, 1, 1s));
    print_row("sql_query, 32 connections", load(port, query, 32, 2s));
    print_row(
        "tools/list",
        load(port, http_request("POST", "/mcp", test::kServiceToken, R"({"id":1,"method":"tools/list"})"), 1, 1s));
    print_memory("memory at most", server.pid(), "VmHWM");
}

}  // namespace tavro::bench
