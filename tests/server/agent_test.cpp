/*
 * Plays an agent that works on a server process through tool calls: it defines a table, writes and
 * reads rows, imports a file, and is refused where its rights or identity fall short. The other
 * tests check who is let in at /mcp and that bad input gets an answer while the server lives on.
 * Each test starts its own server.
 */
#include <gtest/gtest.h>

#include "support/agent.h"

namespace tavro::test {
namespace {

TEST(Agent, DefinesWritesReadsAndLeavesItsName) {
    ServerProcess server(Environment{{"CORE_DEFAULT_RIGHTS", "read,write,schema"}});
    ASSERT_TRUE(server.healthy()) << server.output();
    // The name is given in mixed case, and the history must show it in lower case.
    Agent ana(server, "Ana@Example.com");

    const Json columns = {{{"name", "id"}, {"type", "integer"}}, {{"name", "total"}, {"type", "real"}}};
    ana.call("table_define", {{"name", "orders"}, {"columns", columns}, {"primary_key", {"id"}}});
    EXPECT_EQ(
        ana.call("table_upsert", {{"table", "orders"},
                                  {"key_columns", {"id"}},
                                  {"rows", {{{"id", 1}, {"total", 9.5}}, {{"id", 2}, {"total", 3}}}}})["rows_written"],
        2);
    EXPECT_EQ(ana.call("sql_execute", {{"sql", "UPDATE orders SET total = total * 2 WHERE id = ?"}, {"params", {1}}}),
              Json({{"rows_affected", 1}}));
    EXPECT_EQ(ana.call("sql_query", {{"sql", "SELECT id, total FROM orders ORDER BY id"}})["rows"],
              parse_json("[[1,19.0],[2,3.0]]"));
    EXPECT_EQ(ana.call("workspace_describe", Json::object())["tables"][0]["name"], "orders");

    const auto history = json_text(ana.call("table_history", {{"table", "orders"}}));
    EXPECT_NE(history.find("ana@example.com"), history.npos) << history;
    EXPECT_EQ(ana.call("sql_execute", {{"sql", "DELETE FROM orders"}}),
              "refused: DELETE requires the 'destructive' right");
    EXPECT_EQ(Agent(server, "").call("sql_query", {{"sql", "SELECT 1"}}),
              "person identity missing or invalid (header x-tavro-person)");
}

TEST(Agent, ImportsAFileThatItsPersonSent) {
    ServerProcess server(Environment{{"CORE_DEFAULT_RIGHTS", "read,write,schema"}});
    ASSERT_TRUE(server.healthy()) << server.output();
    Agent ana(server, "ana@example.com");
    const Json columns = {{{"name", "id"}, {"type", "integer"}}, {{"name", "total"}, {"type", "real"}}};
    ana.call("table_define", {{"name", "orders"}, {"columns", columns}, {"primary_key", {"id"}}});
    const auto url = ana.call("file_upload_request", {{"name", "orders"}})["upload_url"].get<std::string>();
    net::HttpClient().send({.method = "PUT", .url = url + "?name=o.csv", .headers = {}, .body = "ID;Total\n1;9,5\n"});

    const auto file = ana.call("file_list", Json::object())["files"][0]["file"];
    EXPECT_EQ(ana.call("file_profile", {{"file", file}})["rows"], 1);
    // With no header line both lines of the file count as rows, 2 instead of 1.
    EXPECT_EQ(ana.call("file_profile", {{"file", file}, {"header_line", 0}})["rows"], 2);
    ana.call("import_recipe_save", {{"name", "monthly"}, {"table", "orders"}, {"key_columns", {"id"}}});
    const Json import = {{"file", file}, {"recipe", "monthly"}};
    // Unless dry_run is set to false the import just checks its rows, so the next run still finds
    // order 1 missing and inserts it. Both runs are listed afterwards.
    EXPECT_EQ(ana.call("import_run", import)["valid"], 1);
    EXPECT_EQ(ana.call("import_run", {{"file", file}, {"recipe", "monthly"}, {"dry_run", false}})["inserted"], 1);
    EXPECT_EQ(ana.call("sql_query", {{"sql", "SELECT total FROM orders"}})["rows"], parse_json("[[9.5]]"));
    EXPECT_EQ(ana.call("import_list", Json::object())["imports"].size(), 2u);
}

TEST(Agent, IsHeardWithTheServiceTokenAndByPostOnly) {
    ServerProcess server;
    ASSERT_TRUE(server.healthy()) << server.output();
    EXPECT_EQ(server.send("GET", "/mcp", "").status, 401);
    EXPECT_EQ(server.send("POST", "/mcp", kAdminToken, "{}").status, 401);
    EXPECT_EQ(server.send("GET", "/mcp", kServiceToken).status, 405);
    EXPECT_EQ(server.send("POST", "/mcp", kServiceToken).status, 400);
    // The body is one byte over 2 MiB and comes without a token. An answer of 413 and not 401
    // shows that the size is judged first.
    EXPECT_EQ(server.send("POST", "/mcp", "", std::string(2 * 1024 * 1024 + 1, ' ')).status, 413);
}

// Whatever an agent sends, the server answers and lives on.
TEST(Agent, SurvivesBadInput) {
    ServerProcess server(Environment{{"CORE_DEFAULT_RIGHTS", "read,write,schema"}});
    ASSERT_TRUE(server.healthy()) << server.output();
    Agent ana(server, "ana@example.com");
    const auto query = [&](const std::string& sql, const Json& parameters = Json::array()) {
        return json_text(ana.call("sql_query", {{"sql", sql}, {"params", parameters}}));
    };
    // A million open brackets could exhaust the stack of a parser that calls itself for each
    // level. The answer must be an ordinary JSON-RPC parse error.
    EXPECT_EQ(server.send("POST", "/mcp", kServiceToken, "{\"id\":" + std::string(1'000'000, '[')).body,
              R"({"jsonrpc":"2.0","id":null,"error":{"code":-32700,"message":"the body is no JSON"}})");
    // The byte ff is not valid UTF-8 and must turn into the replacement character, with the A
    // kept. The literal is split because "\xBDA" would be read as one longer hex escape.
    EXPECT_NE(query("SELECT cast(x'ff41' AS text)")
                  .find("\xEF\xBF\xBD"
                        "A"),
              std::string::npos);
    // Each byte gives two hex digits, so the cell would hold 25,000,000 characters and has to be
    // cut.
    EXPECT_NE(query("SELECT hex(zeroblob(12500000)) AS long").find("cells_truncated"), std::string::npos);
    EXPECT_NE(query("SELECT ?", {1, 2}).find("Got 2, needed 1"), std::string::npos);
    EXPECT_EQ(server.send("GET", "/health", "").status, 200);
}

}  // namespace
}  // namespace tavro::test
