#include "remote_mcp/catalog.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "support/eventually.h"
#include "support/peer.h"
#include "support/space.h"

namespace tavro::test {
namespace {

Json server_named(const std::string& name, const Json& more = Json::object()) {
    Json server = {{"name", name}, {"url", "https://mcp.example/" + name}};
    server.update(more);
    return server;
}

Reply page_of(const std::vector<Json>& servers, const Json& next_cursor = nullptr) {
    return Reply::json({{"copy_date", "2026-01-31"}, {"servers", servers}, {"next_cursor", next_cursor}});
}

struct McpCatalog : testing::Test {
    Peer service;
    McpCatalogSource source{.address = service.url(), .refresh_period = std::chrono::seconds(0)};
    Space space;
    net::HttpClient http;

    Json refreshed(const Reply& reply) {
        service.on("/catalog/mcp", reply);
        refresh_mcp_catalog(http, source, space, {});
        return search_mcp_catalog(space, "", "");
    }
    static std::string names(const Json& answer) {
        std::string text;
        for (const auto& server : answer["servers"]) text += server["name"].get<std::string>() + " ";
        return text;
    }
    void age(int seconds) {
        with_writer(space, "system", [&](db::Connection& db) {
            db.run("UPDATE _tavro_mcp_catalog_meta SET fetched_local=fetched_local-?", seconds);
        });
    }
};

TEST_F(McpCatalog, KeepsCleanEntriesOnly) {
    const Json answer = refreshed(page_of({server_named("plain", {{"url", "http://mcp.example"}}), server_named(""), 7,
                                           server_named("a", {{"title", "A\n\u0085é\u00a0"},
                                                              {"description", std::string(500, 'd')},
                                                              {"publisher", 7},
                                                              {"checked_on", "2026-01-31T09"},
                                                              {"featured", "true"}})}));
    EXPECT_EQ(json_text(answer),
              R"({"servers":[{"name":"a","url":"https://mcp.example/a","title":"Aé)"
              "\u00a0"
              R"(","description":")" +
                  std::string(240, 'd') +
                  R"(","publisher":"","updated_at":"","registry_link":"","checked_on":"2026-01-31","sign_in":null,)"
                  R"("featured":false}],"next_cursor":null,"copy_date":"2026-01-31","stale":false,"last_error":null})");
}

TEST_F(McpCatalog, SearchesLiterallyAndPagesAfterTheFeaturedServers) {
    std::vector<Json> servers = {server_named("z", {{"featured", true}}), server_named("y", {{"featured", true}}),
                                 server_named("x1", {{"title", "100%"}}),
                                 server_named("x2", {{"description", "A_B\\c"}})};
    for (int i = 10; i < 40; ++i) servers.push_back(server_named(fmt::format("s{}", i)));
    const Json first = refreshed(page_of(servers));
    EXPECT_THAT(names(first), testing::MatchesRegex("z y s10 .* s39 "));
    const Json second = search_mcp_catalog(space, "", first["next_cursor"].get<std::string>());
    EXPECT_EQ(names(second) + json_text(second["next_cursor"]), "x1 x2 null");
    EXPECT_EQ(search_mcp_catalog(space, "", "no cursor!"), first);
    for (const auto& [words, expected] :
         {std::pair{"%", "x1 "}, {"_", "x2 "}, {"\\", "x2 "}, {" Z ", "z "}, {"s_", ""}})
        EXPECT_EQ(names(search_mcp_catalog(space, words, "")), expected) << words;
}

TEST_F(McpCatalog, AFailedRefreshKeepsTheOldCopy) {
    refreshed(page_of({server_named("old")}));
    const std::pair<Reply, const char*> cases[] = {
        {Reply::drop(), "unreachable"},
        {Reply::status(302).header("location", service.url("/moved")), "bad_status"},
        {Reply::status(304), "bad_status"},
        {Reply::endless(std::string(65'536, ' ')), "too_large"},
        {Reply::text(std::string(1'000'000, '[')), "bad_json"},
    };
    for (const auto& [second_page, word] : cases) {
        service.queue({page_of({server_named("new")}, "next")});
        const Json answer = refreshed(second_page);
        EXPECT_EQ(fmt::format("{}{} {}", names(answer), bare_text(answer["last_error"]), bare_text(answer["stale"])),
                  fmt::format("old {} true", word));
    }
    EXPECT_EQ(refreshed(Reply::json(Json::object()))["last_error"], "empty");
    const Json emptied = refreshed(page_of({}));
    EXPECT_EQ(names(emptied) + json_text(emptied["last_error"]), "null");
}

TEST_F(McpCatalog, AsksAgainWhenDueAndTakesNotModifiedAsFresh) {
    source.refresh_period = std::chrono::hours(1);
    refreshed(page_of({server_named("a")}, "for ever").header("etag", "\"one\""));
    ASSERT_EQ(service.requests().size(), 60);
    EXPECT_EQ(service.requests()[1].query, "limit=100&cursor=for+ever");
    service.forget_requests();

    age(3000);
    refreshed(Reply::status(500));
    EXPECT_TRUE(service.requests().empty());
    age(8000);
    EXPECT_EQ(search_mcp_catalog(space, "", "")["stale"], true);
    refreshed(Reply::status(500));
    const Json answer = refreshed(Reply::status(304));
    EXPECT_EQ(service.requests().at(1).header("if-none-match"), "\"one\"");
    EXPECT_EQ(names(answer) + json_text(answer["stale"]), "a false");
}

TEST_F(McpCatalog, ASilentServiceHoldsUpNoSearchOfACopyAndIsNotAskedAtOnceAgain) {
    ServerNotes notes;
    McpDirectory directory(http, source, notes, space, {});
    service.on("/catalog/mcp", page_of({server_named("first")}));
    // Without a copy, a search waits for it.
    EXPECT_EQ(names(directory.search("", std::nullopt)), "first ");

    Gate gate;
    service.on("/catalog/mcp", Reply::status(503).held_by(gate));
    for (int i = 0; i < 3; ++i) directory.search("", std::nullopt);
    EXPECT_EQ(service.wait_for_requests(2).size(), 2);
    gate.release();
    EXPECT_TRUE(eventually([&] { return search_mcp_catalog(space, "", "")["last_error"] == "bad_status"; }));
    service.wait_until_idle();
    for (int i = 0; i < 3; ++i) directory.search("", std::nullopt);
    EXPECT_EQ(service.requests().size(), 2);
}

}  // namespace
}  // namespace tavro::test
