#include <fmt/format.h>
#include <gmock/gmock.h>
#include <signal.h>

#include <fstream>

#include "support/eventually.h"
#include "support/remote_peer.h"
#include "support/stand_in.h"

namespace tavro::test {
namespace {

using testing::HasSubstr;
using testing::Not;

struct RemoteServers : testing::Test {
    RemotePeer remote;
    // The vendor must be declared before the server, whose environment is built from the vendor's
    // address.
    StandInProcess vendor;
    ServerProcess server{vendor.server_environment({{"TAVRO_ALLOW_LOCAL", "1"},
                                                    {"TAVRO_LOG", "debug"},
                                                    {"TAVRO_CATALOG_URL", vendor.url()},
                                                    {"TAVRO_CATALOG_REFRESH_SECS", "0"}})};
    net::HttpClient browser;

    // A fatal failure in SetUp skips the test body, so no test runs against a server that did not
    // start.
    void SetUp() override { ASSERT_TRUE(server.healthy()) << server.output(); }

    Json post(const std::string& action, Json body = Json::object()) {
        // Puts the peer's address into each body, replacing a url that the caller gave.
        body["url"] = remote.address();
        return parse_json(server.send("POST", "/local/mcp/" + action, kServiceToken, json_text(body)).body).value();
    }
    Json get(const std::string& path) { return parse_json(server.send("GET", path, kServiceToken).body).value(); }
    // Where the provider sends the browser once the person has agreed.
    std::string way_back(const Json& start) {
        // The browser does not follow the redirect, so a test can open the returned address
        // itself, open it twice or wait until the server has stopped.
        return std::string(browser.send({.url = start.at("authorization_url")}).headers.find("location").value());
    }
};

TEST_F(RemoteServers, ASignInGoesTheWholeWayThroughTheVendor) {
    remote.require_sign_in();
    // Without a registration endpoint the server cannot register itself and has to identify itself
    // by the address of a metadata document.
    remote.metadata_changes = {{"client_id_metadata_document_supported", true}, {"registration_endpoint", nullptr}};
    EXPECT_EQ(json_text(post("oauth/start")), R"({"error":"Sign in to Tavro first.","needs_setup":false})");
    sign_in(server);

    const auto back = way_back(post("oauth/start"));
    const auto asked = remote.requests("/authorize").at(0);
    // The client id is itself an address. The document found there must name that same address as
    // its client_id and list the redirect address in use.
    const Json identity = parse_json(browser.send({.url = asked.parameter("client_id")}).body).value();
    EXPECT_EQ(identity["client_id"], vendor.url("/oauth/client-metadata.json"));
    EXPECT_EQ(identity["redirect_uris"][0], asked.parameter("redirect_uri"));
    const auto page = browser.send({.url = back});
    EXPECT_THAT(page.body, HasSubstr("You're connected"));
    EXPECT_EQ(page.headers.find("content-type"), "text/html; charset=utf-8");
    // The way back works once; opening it again is refused because its sign-in is already
    // finished.
    EXPECT_EQ(browser.send({.url = back}).status, 400);

    EXPECT_EQ(post("bring_in", {{"tool", "list_items"}})["rows_written"], 2);
    remote.expire_access_token();
    // The access token has just expired, so this succeeds only if the server obtains a new one
    // without asking the person.
    EXPECT_EQ(post("tools")["count"], 1);
    EXPECT_EQ(post("disconnect")["revoked_at_provider"], true);
    // The server logs at debug level here, and even then no token or code may appear.
    EXPECT_THAT(server.output(), Not(testing::ContainsRegex("access-token|refresh-token|the-code")));

    const auto too_late = way_back(post("oauth/start"));
    server.signal(SIGTERM);
    EXPECT_EQ(server.wait(), 0);
    // The way back leads through the vendor, which is still running. It answers 502 because the
    // server behind it has stopped.
    EXPECT_EQ(browser.send({.url = too_late}).status, 502);
}

TEST_F(RemoteServers, TheCatalogueIsCopiedFromTheVendorForFirstPagesOnly) {
    const Json empty = get("/local/mcp/catalog");
    EXPECT_EQ(json_text(empty["servers"]) + json_text(empty["stale"]), "[]false");
    Json servers;
    // Makes 250 entries named 100 to 349. Searching for 349 below finds the last of them, so the
    // copy must reach the end of the list.
    for (int i = 100; i < 350; ++i) servers.push_back({{"name", std::to_string(i)}, {"url", "https://mcp.example"}});
    // The temporary stream closes at the end of the statement, so the file is complete before the
    // next request.
    std::ofstream(vendor.state() / "catalog.json") << json_text({{"copy_date", "2026-01-31"}, {"servers", servers}});
    EXPECT_TRUE(get("/local/mcp/catalog?cursor=")["servers"].empty());
    EXPECT_TRUE(eventually([&] { return get("/local/mcp/catalog?q=349")["servers"].size() == 1; }));

    const std::string tag(vendor.send("GET", "/catalog/mcp").headers.find("etag").value());
    // Sending back the tag of an unchanged catalogue gives 304, so it need not be transferred
    // again.
    EXPECT_EQ(browser.send({.url = vendor.url("/catalog/mcp"), .headers = {{"if-none-match", tag}}}).status, 304);
}

TEST_F(RemoteServers, RightsCountInTheWorkspaceThatARequestNames) {
    // The rights are inserted as JSON text; the doubled braces are literal ones for fmt. The
    // header decides in which workspace they count.
    const auto grant = [&](const char* workspace, const char* person, const char* rights) {
        ASSERT_EQ(server
                      .send("PUT", fmt::format("/admin/people/{}", person), kAdminToken,
                            fmt::format(R"({{"rights":{}}})", rights), {{"x-tavro-workspace", workspace}})
                      .status,
                  200);
    };
    ASSERT_EQ(server.send("PUT", "/admin/workspaces/north", kAdminToken, "{}").status, 200);
    grant("north", "bo@example.com", R"(["read","schema","destructive"])");
    grant("default", "ana@example.com", R"(["read","schema","destructive"])");
    grant("default", "cy@example.com", R"(["read"])");
    const auto statuses = [&](const char* workspace, const char* person) {
        std::string text;
        for (const std::string route : {"catalog", "probe", "connections", "review", "disconnect"}) {
            // Only catalog and connections begin with c, and these two are read by GET. The others
            // are posted with the peer's address.
            const bool reads = route.starts_with('c');
            const auto answer = server.send(reads ? "GET" : "POST", "/admin/mcp/" + route, kServiceToken,
                                            reads ? "" : json_text({{"url", remote.address()}}),
                                            {{"x-tavro-workspace", workspace}, {"x-tavro-person", person}});
            text += std::to_string(answer.status) + " ";
        }
        return text;
    };
    EXPECT_EQ(statuses("north", "bo@example.com"), "200 200 200 200 200 ");
    // Ana holds the same rights as Bo, but in the default workspace, so they open nothing in
    // north.
    EXPECT_EQ(statuses("north", "ana@example.com"), "403 403 403 403 403 ");
    // Reading alone opens the two GET routes, which are first and third in the list.
    EXPECT_EQ(statuses("default", "cy@example.com"), "200 403 200 403 403 ");
}

TEST_F(RemoteServers, AWorkspaceHasItsOwnAndCanRemoveThoseFromBefore) {
    remote.require_sign_in();
    sign_in(server);
    const auto connect = [&](const Json& workspace) {
        const auto back = way_back(post("oauth/start", workspace));
        EXPECT_THAT(browser.send({.url = back}).body, HasSubstr("You're connected"));
    };
    const auto states = [&](const std::string& workspace) {
        std::string text;
        const Json answer = get("/local/mcp/connections?workspace=" + workspace);
        for (const auto& entry : answer["connections"]) text += text_or_empty(entry["state"]) + " ";
        return text;
    };
    const Json north = {{"workspace", "north"}};
    for (const char* slug : {"north", "south"})
        server.send("POST", "/local/spaces", kServiceToken, json_text({{"slug", slug}}));

    connect(Json::object());
    EXPECT_EQ(post("probe", north)["signed_in"], false);
    // A connection made in the default workspace is visible from north as "elsewhere" but cannot
    // be used there.
    EXPECT_EQ(states("north") + "| " + states(""), "elsewhere | connected ");
    connect(north);
    EXPECT_EQ(post("bring_in", {{"workspace", "north"}, {"tool", "list_items"}})["rows_written"], 2);
    EXPECT_EQ(states("north") + "| " + states("south"), "connected | elsewhere ");
    EXPECT_EQ(post("disconnect", north)["disconnected"], true);
    EXPECT_EQ(states(""), "connected ");
    // Once north's own connection is gone, the one made elsewhere shows up again beside it.
    EXPECT_EQ(states("north"), "disconnected elsewhere ");
    // With its own already disconnected, a second call from north removes the one made elsewhere.
    // South, which saw that one, then lists nothing.
    EXPECT_EQ(post("disconnect", north)["disconnected"], true);
    EXPECT_EQ(states("north") + "| " + states("south"), "disconnected | ");
    EXPECT_THAT(post("tools", {{"workspace", "nowhere"}})["error"], "there is no workspace 'nowhere' on this machine");
}

TEST_F(RemoteServers, RoutesRefuseInTheirOwnWays) {
    EXPECT_EQ(server.send("POST", "/local/mcp/catalog", kServiceToken, "{}").status, 405);
    EXPECT_EQ(post("other")["error"], "action: tools | bring_in");
    EXPECT_EQ(server.send("POST", "/local/mcp/tools", "", "{}").status, 401);
    // The byte FF is not valid UTF-8, so the state is refused as malformed. The shared server
    // below, started without this fixture's settings, answers 404 because it does not offer the
    // route.
    EXPECT_EQ(server.send("GET", "/oauth/mcp/callback?state=%ff", "").status, 400);
    ServerProcess shared;
    ASSERT_TRUE(shared.healthy());
    EXPECT_EQ(shared.send("GET", "/oauth/mcp/callback?state=x", "").status, 404);
}

TEST_F(RemoteServers, AnUnansweredDeleteHoldsUpNeitherTheAnswerNorAStop) {
    // A session id gives the server a session to end, which it does with the DELETE that the peer
    // leaves unanswered.
    remote.session_id = "one";
    remote.on("/mcp", [&](const KeptRequest& request) {
        return request.method == "DELETE" ? Reply::silence() : remote.answer(request);
    });
    EXPECT_EQ(post("tools")["count"], 1);
    const auto asked = remote.wait_for_requests(4).back();
    server.signal(SIGTERM);
    // Seen from the peer, the server gives up the request. Doing so within 4.5 seconds, below the
    // time-out of 5, shows that the stop ended it and not the clock.
    EXPECT_TRUE(eventually([&] { return asked.abandoned.stop_requested(); }));
    // The request's own time-out is 5 seconds.
    EXPECT_LT(std::chrono::steady_clock::now() - asked.arrived, std::chrono::milliseconds(4500));
    EXPECT_EQ(server.wait(), 0) << server.output();
}

}  // namespace
}  // namespace tavro::test
