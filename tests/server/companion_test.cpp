/*
 * Checks the socket at /hub, through which a browser companion reaches the server, and the
 * /local/companion route that reports on it and steers it. A test connects one or more Companions,
 * lets them send messages or share sites, and then asks the server over HTTP what became of that.
 * Socket messages and HTTP requests travel separately, so several checks poll until the change
 * shows. The LocalCompanion fixture gives its tests a fresh server in local mode, with a Peer that
 * takes the analytics.
 */
#include "support/companion.h"

#include <gmock/gmock.h>

#include "support/connector_spec.h"
#include "support/eventually.h"
#include "support/peer.h"
#include "support/server.h"

namespace tavro::test {
namespace {

using testing::HasSubstr;

Json local_action(ServerProcess& server, const char* action) {
    return parse_json(server.send("POST", "/local/companion", kServiceToken, json_text({{"action", action}})).body)
        .value();
}

// A refused upgrade comes as an exception that carries the head of the HTTP answer, and its status
// is returned. A call that returns normally counts as 101, the status of a switched protocol.
int handshake_status(ServerProcess& server, net::Headers headers) {
    try {
        SocketCaller().call(server.url("/hub"), std::move(headers));
        return 101;
    } catch (const net::ClientError& error) {
        return error.head()->status;
    }
}

// The requests get one check further at a time, which pins the order: no upgrade gives 400, a
// missing or wrong token 401 even with a person named, and a missing or non-ASCII person 400. The
// last line expects 404, as this server, unlike the fixture's, is started without CORE_LOCAL.
TEST(CompanionRoute, ChecksUpgradeThenTokenThenPerson) {
    ServerProcess server;
    ASSERT_TRUE(server.healthy()) << server.output();
    const auto bearer = "Bearer " + kServiceToken;
    EXPECT_EQ(server.send("GET", "/hub", "").status, 400);
    EXPECT_EQ(handshake_status(server, {}), 401);
    EXPECT_EQ(handshake_status(server, {{"authorization", "Bearer " + kAdminToken}, {"x-tavro-person", "a@b"}}), 401);
    EXPECT_EQ(handshake_status(server, {{"authorization", bearer}}), 400);
    EXPECT_EQ(handshake_status(server, {{"authorization", bearer}, {"x-tavro-person", "é@b"}}), 400);
    EXPECT_EQ(handshake_status(server, {{"authorization", bearer}, {"x-tavro-person", "a@b"}}), 101);
    EXPECT_EQ(server.send("POST", "/local/companion", kServiceToken, "{}").status, 404);
}

struct LocalCompanion : testing::Test {
    Peer analytics{Reply::json(Json::object())};
    ServerProcess server{{{"CORE_LOCAL", "1"},
                          {"CORE_DEFAULT_RIGHTS", "read,write,schema"},
                          {"TAVRO_POSTHOG_KEY", "key"},
                          {"TAVRO_POSTHOG_URL", analytics.url()}}};

    void SetUp() override { ASSERT_TRUE(server.healthy()) << server.output(); }
    Json status() { return local_action(server, "status"); }
};

TEST_F(LocalCompanion, IsTheOwnersUntilANewerOneReplacesIt) {
    EXPECT_EQ(json_text(status()), R"({"connected":false,"last_seen":null,"sessions":0,"shared_sites":[]})");
    Companion first(server.url(""));
    Companion second(server.url(""));
    first.conversation().wait_for_end();
    // Of these four only the first is listed, by its full host and without the path. An address
    // with a user name in it, a plain http one and a text that is no address are left out.
    for (const char* site : {"https://a.b.co.uk/page", "https://ana@user.example", "http://localhost", "nothing"})
        second.share(site, 7);
    EXPECT_EQ(status()["connected"], true);
    EXPECT_EQ(json_text(status()["shared_sites"]), R"(["a.b.co.uk"])");
    second.conversation().socket().close();
    EXPECT_TRUE(eventually([&] { return status()["connected"] == false; }));
    EXPECT_TRUE(status()["last_seen"].is_number());
    EXPECT_EQ(local_action(server, "Status")["error"], "action: prepare | status | lane | forget");
}

TEST_F(LocalCompanion, LosesItsConnectionOnlyForWhatIsNoJsonOrTooLarge) {
    constexpr std::size_t kLargest = 8'388'608;
    Companion bystander(server.url(""), "ana@example.com");
    for (const char* odd : {"[1,2]", "null", R"({"t":7})", R"({"t":"fetched","id":-1})", R"({"t":"ran","id":1e99})",
                            R"({"t":"rec","session":[]})", R"({"t":"share"})", R"({"t":"track","action":{}})"})
        bystander.tell(parse_json(odd).value());
    // With its two quotes this string makes exactly 8,388,608 bytes of JSON, the largest message
    // allowed. The last fatal one below has one character more and ends the connection.
    bystander.tell(std::string(kLargest - 2, 'x'));
    for (const auto& fatal :
         {std::string("hello"), std::string(1'000'000, '['), json_text(std::string(kLargest - 1, 'x'))}) {
        // Each fatal message gets a connection of its own, since the one before is gone. The
        // bystander belongs to another person and goes on sending.
        Companion browser(server.url(""));
        browser.conversation().send(fatal);
        browser.conversation().wait_for_end();
        EXPECT_TRUE(eventually([&] { return status()["connected"] == false; }));
        bystander.tell(nullptr);
    }
}

TEST_F(LocalCompanion, CannotFillTheMemoryWithShares) {
    Companion browser(server.url(""));
    for (int i = 0; i < 105; ++i) browser.share("https://s" + std::to_string(i) + ".com", {{"sid", i}});
    EXPECT_EQ(status()["shared_sites"].size(), 100U);
    // Eighty sites with two values of 99,000 characters come to 15.84 million, and an 81st would
    // pass 16 million. The loop shares the same 105 hosts again with these values, so the sites
    // compete for room and the latest, s104, stays at the end.
    const std::string longest(99'000, 'x'), too_long(100'000, 'x');
    for (int i = 0; i < 105; ++i)
        browser.share("https://s" + std::to_string(i) + ".com", {{"sid", longest}}, {{"token", longest}});
    // A share with 1001 entries, or with a value of 100,000 characters, is not taken, whether they
    // stand in the second or the third argument. Had one of d to g been taken, it would stand
    // behind s104 in the list.
    Json countless;
    for (int i = 0; i < 1001; ++i) countless["c" + std::to_string(i)] = "value";
    browser.share("https://d.com", countless);
    browser.share("https://e.com", Json::object(), countless);
    browser.share("https://f.com", {{"sid", too_long}});
    browser.share("https://g.com", Json::object(), {{"token", too_long}});
    const auto sites = status()["shared_sites"];
    EXPECT_EQ(sites.size(), 80U) << "as many as fit into 16 MB";
    EXPECT_EQ(sites.back(), "s104.com");
}

TEST_F(LocalCompanion, HasItsLaneChosenAndItsSessionForgottenFromTheWindow) {
    const auto act = [&](const char* body) {
        return server.send("POST", "/local/companion", kServiceToken, body).body;
    };
    Agent agent(server, "");
    define_connector(agent, "shop", connector_spec(kNobodysAddress, R"({"auth":{"kind":"session"}})"));
    const auto signed_in = [&] { return agent.call("connector_authenticate", {{"connector", "shop"}}); };
    // This Companion is a temporary and is gone at the end of the statement. What it shared must
    // outlive it, and the connector picks it up because both use the same address.
    Companion(server.url("")).share(kNobodysAddress, {{"sid", "cookie-of-the-owner"}});
    EXPECT_TRUE(eventually([&] { return signed_in()["session_shared"] == true; }));
    EXPECT_EQ(act(R"({"action":"lane","connector":"shop","lane":"cloud"})"), R"({"connector":"shop","lane":"cloud"})");
    EXPECT_EQ(act(R"({"action":"forget","connector":"shop"})"),
              R"({"connector":"shop","forgotten":true,"erased":true})");
    // Forgetting removes the shared site as well, or the next sign-in could take the session up
    // again.
    EXPECT_EQ(signed_in()["status"], "needs_person");
    EXPECT_EQ(status()["shared_sites"], Json::array());
}

TEST_F(LocalCompanion, SharesWithTheWorkspaceThatTheWindowShows) {
    const auto post = [&](const char* path, const Json& body) {
        return server.send("POST", path, kServiceToken, json_text(body)).body;
    };
    const auto make_with_shop = [&](const char* slug) {
        post("/local/spaces", {{"slug", slug}});
        Agent agent(server, "", slug);
        define_connector(agent, "shop", connector_spec(kNobodysAddress, R"({"auth":{"kind":"session"}})"));
    };
    make_with_shop("north");
    make_with_shop("south");
    const auto has_session = [&](const char* slug) {
        return Agent(server, "", slug).call("connector_authenticate", {{"connector", "shop"}})["session_shared"] ==
               true;
    };
    Companion browser(server.url(""));
    // No such workspace exists, so the share that follows has nowhere to go and shows up as an
    // unsaved sign-in. Choosing an existing workspace clears that notice at once.
    post("/local/spaces/shown", {{"workspace", "elsewhere"}});
    browser.share(kNobodysAddress, {{"sid", "1"}});
    const auto unsaved = [&] {
        const auto status = parse_json(server.send("GET", "/local/status", kServiceToken).body).value();
        return json_text(member(status, "unsaved_sign_in"));
    };
    EXPECT_TRUE(eventually([&] { return unsaved() != "null"; }));
    EXPECT_THAT(unsaved(), HasSubstr("there is no workspace 'elsewhere' on this machine"));
    post("/local/spaces/shown", {{"workspace", "north"}});
    EXPECT_EQ(unsaved(), "null");
    browser.share(kNobodysAddress, {{"sid", "2"}});
    EXPECT_TRUE(eventually([&] { return has_session("north"); }));
    EXPECT_FALSE(has_session("south"));
    // A connector takes what was shared before it existed, but for its own workspace alone.
    make_with_shop("west");
    EXPECT_FALSE(has_session("west"));
    EXPECT_THAT(post("/local/companion", {{"action", "forget"}, {"connector", "shop"}, {"workspace", "north"}}),
                HasSubstr(R"("erased":true)"));
}

TEST_F(LocalCompanion, ReportsItsListedActions) {
    Companion browser(server.url(""));
    // Must go first: if the unlisted action were reported, it would be request 0 and the check
    // below would fail on it.
    browser.tell({{"t", "track"}, {"action", "unlisted"}});
    browser.tell({{"t", "track"}, {"action", "companion_pair"}});
    EXPECT_THAT(analytics.wait_for_requests(1, "/capture/").at(0).body,
                HasSubstr(R"("action":"companion_pair","outcome":"ok")"));
}

TEST(CompanionPreparation, CopiesTheExtensionAtTheStartAndOnRequest) {
    const TempFolder source, home;
    write_file(source.path() / "manifest.json", "{}");
    ServerProcess server({{"CORE_LOCAL", "1"}, {"TAVRO_COMPANION_SRC", source.path()}, {"HOME", home.path()}});
    ASSERT_TRUE(server.healthy()) << server.output();
    const auto folder = home.path() / "Library/Application Support/Tavro Companion/extension";
    EXPECT_THAT(server.output(), HasSubstr("companion: extension folder " + folder.string()));

    // A changed source shows that prepare copies afresh instead of keeping the copy from the
    // start.
    write_file(source.path() / "manifest.json", "[]");
    auto answer = local_action(server, "prepare");
    EXPECT_EQ(answer["folder"], folder.string());
    EXPECT_EQ(answer["connected"], false);
    EXPECT_EQ(text_or_empty(answer["extension_id"]).size(), 32U);
    EXPECT_EQ(read_file(folder / "manifest.json"), "[]");
    std::filesystem::remove_all(source.path());
    EXPECT_EQ(local_action(server, "prepare").at("folder"), nullptr);
}

}  // namespace
}  // namespace tavro::test
