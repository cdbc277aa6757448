/*
 * Takes one server process through the building of a connector for a site without an API, seen
 * from both sides: step sends what the agent does and app what the screen does, both on the
 * session that SetUp opens. The first test fakes the machine's opener and folders inside a
 * temporary home, while the other two connect a Companion under the agent's address and play the
 * browser. The server remembers the phase between calls, so the order of calls within a test
 * matters.
 */
#include <gmock/gmock.h>

#include "base/json_view.h"
#include "support/companion.h"
#include "support/connector_spec.h"
#include "support/eventually.h"

namespace tavro::test {
namespace {

using testing::StartsWith;

// Ana builds a connector for a site without an API, on a server that may start her applications.
struct SiteBuilder : testing::Test {
    // Must stand before the server: members are initialised in order, and the environment below is
    // made of this folder's path.
    TempFolder home;
    ServerProcess server{{{"CORE_LOCAL", "1"},
                          {"CORE_DEFAULT_RIGHTS", "read,schema"},
                          {"HOME", home.path()},
                          {"TAVRO_OPEN_CMD", home.path() / "open"},
                          {"TAVRO_COMPANION_SRC", home.path() / "source"},
                          {"TAVRO_COMPANION_DIR", home.path() / "installed"},
                          {"TAVRO_BUILDER_WAIT_MS", "50"}}};
    Agent ana{server, "ana@example.com"};
    Json id;

    void SetUp() override {
        ASSERT_TRUE(server.healthy()) << server.output();
        const auto opened =
            ana.call("connector_builder_open", {{"name", "Shop"}, {"domain", "shop.localhost"}, {"source", "site"}});
        ASSERT_EQ(JsonView(opened).text("status"), "waiting") << opened;
        id = opened.at("session");
    }

    Json step(std::string_view more) { return ana.call("connector_builder_step", changed({{"session", id}}, more)); }
    Json app(std::string_view more = "{}") {
        return ana.call("connector_builder_app", changed({{"session", id}}, more));
    }
    // The opener script runs in a process of its own, so its log is polled for. A run overwrites
    // the log and echo ends the line, which is why the whole file must equal the arguments of the
    // latest run plus one line break.
    bool was_opened(const std::string& arguments) {
        const auto log = home.path() / "open.log";
        return eventually([&] { return std::filesystem::exists(log) && read_file(log) == arguments + "\n"; });
    }
};

TEST_F(SiteBuilder, GetsThePersonsBrowserReady) {
    std::filesystem::create_directories(home.path() / "Applications/Vivaldi.app");
    EXPECT_EQ(json_text(app()["browser"]), R"({"connected":false,"installed":["Vivaldi"],"can_open":true})");
    EXPECT_EQ(step(R"({"do":{"op":"site_start"}})"), "the person opens the site in the screen");
    EXPECT_EQ(app(R"({"op":"open_browser","name":"Terminal"})"), "`name`: one of the browsers the screen lists");
    // Arc passes the check of the name although only Vivaldi is installed, and fails because no
    // opener exists at the configured path yet.
    EXPECT_THAT(text_or_empty(app(R"({"op":"open_browser","name":"Arc"})")), StartsWith("could not open Arc: "));
    EXPECT_EQ(app(R"({"op":"install_extension"})"), "this build has no copy of the extension to install");

    // The script logs to its own path plus .log, hence open.log, and joins its first three
    // arguments with commas. A missing third one leaves a comma at the end, as in the -R call
    // below.
    write_file(home.path() / "open", "#!/bin/sh\necho \"$1,$2,$3\" > \"$0.log\"\n", 0700);
    EXPECT_EQ(app(R"({"op":"open_browser","name":"Brave Browser","extensions":true})")["opened"], true);
    EXPECT_TRUE(was_opened("-a,Brave Browser,chrome://extensions"));

    std::filesystem::create_directories(home.path() / "source");
    write_file(home.path() / "source/manifest.json", "{}", 0600);
    const std::string folder = home.path() / "installed/extension";
    EXPECT_EQ(app(R"({"op":"install_extension"})"), Json({{"folder", folder}, {"revealed", true}}));
    EXPECT_TRUE(was_opened("-R," + folder + ","));

    write_file(home.path() / "open", "#!/bin/sh\nexit 4\n", 0700);
    // An opener that has not failed after two seconds counts as at work.
    EXPECT_TRUE(eventually([&] {
        return app(R"({"op":"install_extension"})") == Json({{"folder", folder}, {"revealed", false}});
    }));
    std::filesystem::remove(home.path() / "open");
    EXPECT_EQ(app(R"({"op":"install_extension"})"), Json({{"folder", folder}, {"revealed", false}}));
}

TEST_F(SiteBuilder, TheAgentOpensTheSiteWhereNoScreenShows) {
    EXPECT_EQ(step("{}")["task"]["kind"], "browser");
    Companion browser(server.url(""), "ana@example.com");
    // In the first test site_start left the opening to the person. Here app has not been called
    // and a browser is connected, and the site is opened at once.
    EXPECT_EQ(step(R"({"do":{"op":"site_start"}})")["result"]["result"]["opened"], "shop.localhost");
    EXPECT_EQ(browser.receive()["goal"], "Create the connector for Shop");
    EXPECT_EQ(step("{}")["task"]["kind"], "learn");
}

TEST_F(SiteBuilder, BuildsFromADemonstrationThatWasBegunTwice) {
    const auto start = R"({"op":"learn_start"})", learned = R"({"report":{"kind":"learn"}})";
    EXPECT_THAT(text_or_empty(app(start)), StartsWith("no browser is connected"));
    Companion browser(server.url(""), "ana@example.com");
    const auto first = app(start)["learn"]["id"];
    EXPECT_EQ(browser.receive()["goal"], "Create the connector for Shop");
    // While the first demonstration is open, a second start gives a text and no new id; after the
    // cancel below it gives a different one.
    EXPECT_EQ(app(start), "the site is opened once the browser is ready");
    EXPECT_THAT(text_or_empty(step(learned)), StartsWith("the person has not pressed Done yet"));
    browser.tell({{"t", "phase"}, {"session", first}, {"phase", "cancelled"}});
    EXPECT_THAT(text_or_empty(step(learned)), StartsWith("the person cancelled the demonstration"));

    const auto second = app(start)["learn"]["id"];
    EXPECT_NE(second, first);
    browser.tell({{"t", "phase"}, {"session", second}, {"phase", "recording"}});
    step(R"({"do":{"op":"site_note","actions":[{"name":"orders","title":"Orders","description":"All."}]}})");
    EXPECT_EQ(app()["learn"]["notes"][0]["title"], "Orders");
    browser.tell({{"t", "phase"}, {"session", second}, {"phase", "done"}});
    EXPECT_EQ(step(R"({"do":{"op":"site_status"}})")["result"]["result"]["phase"], "done");
    EXPECT_EQ(step(learned)["task"]["kind"], "site_build");

    browser.on_call([](const Json&) { return fetched(200, "[]"); });
    EXPECT_EQ(step(R"({"do":{"op":"site_try","url":"https://shop.localhost/orders"}})")["result"]["result"]["status"],
              200);
    const auto built = [&](const std::string& streams) {
        return step(R"({"report":{"kind":"site_build","result":{"streams":)" + streams + "}}}");
    };
    // The four reports climb through the checks in their order: the form of the names, then
    // whether the connector exists, then whether it has the streams named, then success. The
    // define between them supplies the stream items but no x, so the mixed list fails on x alone.
    EXPECT_EQ(built("[1]"), "result.streams: the names of the streams you built (at least one)");
    EXPECT_EQ(built(R"(["items"])"), "the connector does not exist yet: `define` it first");
    step(json_text({{"do", {{"op", "define"}, {"spec", connector_spec()}}}}));
    EXPECT_EQ(built(R"(["items","x"])"), "the stream 'x' is not in the connector 'shop': `stream_set` it first");
    EXPECT_EQ(built(R"(["items"])")["status"], "done");
    EXPECT_EQ(json_text(app()["entity_status"]), R"({"items":{"state":"done","stream":"items","table":"items"}})");
}

}  // namespace
}  // namespace tavro::test
