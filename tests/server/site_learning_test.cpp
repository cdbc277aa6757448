#include <gmock/gmock.h>
#include <signal.h>

#include <future>

#include "support/companion.h"
#include "support/connector_spec.h"
#include "support/eventually.h"

namespace tavro::test {
namespace {

using testing::StartsWith;

// Ana demonstrates my-shop.co.uk to her agent.
struct SiteLearning : testing::Test {
    TempFolder commands;
    ServerProcess server{
        {{"CORE_LOCAL", "1"}, {"CORE_DEFAULT_RIGHTS", "read,schema"}, {"TAVRO_OPEN_CMD", commands.path() / "open"}}};
    Agent ana{server, "ana@example.com"}, bob{server, "bob@example.com"};
    std::optional<Companion> browser;
    Json started, id;

    void SetUp() override {
        write_file(commands.path() / "open", "#!/bin/sh\necho \"$1,$2,$3\" > \"$0.new\"; mv \"$0.new\" \"$0.log\"\n",
                   0700);
        ASSERT_TRUE(server.healthy()) << server.output();
        browser.emplace(server.url(""), " Ana@Example.com ");
        started = start(ana, "https://App.my-shop.co.uk:443/orders?page=2");
        id = started.at("session");
        EXPECT_EQ(json_text(browser->receive()), R"({"t":"learn_start","session":)" + json_text(id) +
                                                     R"(,"site":"https://app.my-shop.co.uk/","goal":"orders"})");
    }

    static Json start(Agent& agent, const char* site) {
        return agent.call("site_learn_start", {{"site", site}, {"goal", "orders"}});
    }
    Json tool(const std::string& name, std::string_view arguments = "{}") {
        return ana.call("site_learn_" + name, changed({{"session", id}}, arguments));
    }
    Json status() { return tool("status", R"({"wait":false})"); }
    void enter(const char* phase) { browser->tell({{"t", "phase"}, {"session", id}, {"phase", phase}}); }
    Json try_it(std::string_view changes = "{}") {
        return tool("try", json_text(changed({{"url", "https://api.my-shop.co.uk/orders"}}, changes)));
    }
    std::future<Json> begin_try() {
        return std::async(std::launch::async, [this] { return try_it(); });
    }
    Json note(const std::string& actions) { return tool("note", R"({"actions":[)" + actions + "]}"); }
};

TEST_F(SiteLearning, BeginsOnceForAPersonWithABrowser) {
    EXPECT_THAT(text_or_empty(id), testing::MatchesRegex("l[0-9a-f]{8}"));
    EXPECT_EQ(started["connector"], "site_my_shop_co_uk");
    ASSERT_TRUE(eventually([&] { return std::filesystem::exists(commands.path() / "open.log"); }));
    EXPECT_EQ(read_file(commands.path() / "open.log"), "-a,Google Chrome,\n");

    EXPECT_EQ(start(ana, "shop.com"), "site: not an address");
    for (const char* site : {"http://localhost", "https://ana@shop.com"})
        EXPECT_EQ(start(ana, site), "site: only https addresses are accepted");
    EXPECT_EQ(start(ana, "https://other.example"),
              "a demonstration is already in progress (" + text_or_empty(id) +
                  " on my-shop.co.uk): call site_learn_status or site_learn_stop first");
    EXPECT_THAT(text_or_empty(start(bob, "https://shop.com")), StartsWith("no browser is connected for this person."));

    EXPECT_EQ(tool("stop"), Json({{"session", id}, {"closed", true}}));
    EXPECT_EQ(browser->receive(), Json({{"t", "learn_stop"}, {"session", id}}));
    EXPECT_EQ(tool("status")["phase"], "cancelled");
    EXPECT_EQ(try_it(), "the demonstration was cancelled");
    EXPECT_EQ(start(ana, "https://other.example")["phase"], "waiting_grant");
}

TEST_F(SiteLearning, BelongsToItsPersonAlone) {
    Companion other(server.url(""), "bob@example.com");
    other.tell({{"t", "phase"}, {"session", id}, {"phase", "done"}});
    other.share("https://my-shop.co.uk", {{"sid", "1"}});
    for (const std::string name : {"status", "calls", "call", "note", "try", "stop"})
        EXPECT_EQ(bob.call("site_learn_" + name, {{"session", id}}), "no learning session '" + text_or_empty(id) + "'");
    EXPECT_EQ(status()["phase"], "waiting_grant");
    EXPECT_EQ(status()["shared_session"], false);
    browser->share("https://www.my-shop.co.uk", {{"sid", "1"}});
    EXPECT_EQ(status()["shared_session"], true);
}

TEST_F(SiteLearning, ShowsNothingToWhomTheDataOfTheSiteIsHiddenByNow) {
    tool("stop");
    id = start(ana, kNobodysAddress).at("session");
    enter("done");
    ASSERT_TRUE(eventually([&] { return status()["phase"] == "done"; }));
    bob.call("connector_define", {{"name", "shop"}, {"spec", connector_spec()}});
    server.send("PUT", "/admin/people/ana@example.com", kAdminToken, R"({"rights":["schema"],"hidden":["items"]})");
    for (const char* name : {"status", "calls", "call", "try"})
        EXPECT_THAT(text_or_empty(tool(name)), StartsWith("connector 'shop' reads data that your rights")) << name;
}

TEST_F(SiteLearning, TriesOnlyReadsOfTheSiteAfterDone) {
    browser->on_call([](const Json&) { return fetched(200, "[]"); });
    EXPECT_EQ(try_it(), "the person is still demonstrating: you may try requests after phase=done");
    enter("done");
    const std::pair<const char*, const char*> refused[] = {
        {R"({"url":"https://other.co.uk/"})", "url: only my-shop.co.uk (the learned site) can be tried"},
        {R"({"url":"https://evil.example\\@my-shop.co.uk/"})", "site: not an address"},
        {R"({"method":"put"})", "method: GET, or POST on a read path"},
        {R"({"method":"POST","url":"https://my-shop.co.uk/items?to=/search"})",
         "POST /items: only reads are tried (path ending with search/query/list/filter/export…)"},
        {R"({"method":"POST","url":"https://my-shop.co.uk/query","body":"{\"query\":\"mutation { pay }\"}"})",
         "POST /query: only reads are tried (path ending with search/query/list/filter/export…)"}};
    for (const auto& [changes, text] : refused) EXPECT_EQ(try_it(changes), text);

    try_it(R"({"method":"post","url":"HTTPS://My-Shop.co.uk:443/Search/","headers":{"a":"b"},"body":[1]})");
    EXPECT_EQ(json_text(browser->take_calls()),
              R"([{"t":"fetch","id":1,"method":"POST","url":"https://my-shop.co.uk/Search/","headers":{"a":"b"},)"
              R"("body":[1],"mode":"tab"}])");
    tool("stop");
    EXPECT_EQ(status()["phase"], "done");
}

TEST_F(SiteLearning, ATryIsShownMaskedAndRecorded) {
    enter("done");
    browser->tell({{"t", "vault"}, {"session", id}, {"vault", {{"k", "HIDDEN-KEY"}}}});
    const auto body = "HIDDEN-KEY" + std::string(6990, 'x');
    browser->on_call([&](const Json&) { return fetched(200, body, "html/HIDDEN-KEY", "/login?HIDDEN-KEY"); });
    EXPECT_EQ(try_it(), Json({{"status", 200},
                              {"content_type", "html/{{secret:k}}"},
                              {"final_url", "/login?{{secret:k}}"},
                              {"bytes", 7000},
                              {"body", "{{secret:k}}" + std::string(5988, 'x')},
                              {"truncated", true},
                              {"classified", "denied"}}));
    browser->on_call([](const Json&) { return Json{{"error", std::string(194, 'e') + "HIDDEN-KEY"}}; });
    EXPECT_EQ(try_it(), "the browser could not run the call: " + std::string(194, 'e') + "{{secr");
    browser->on_call([](const Json&) { return Json{{"t", "ran"}, {"status", "200"}}; });
    EXPECT_EQ(try_it()["classified"], "error");
    EXPECT_EQ(json_text(status()["tried"]), R"({"try1":200,"try2":0})");
}

TEST_F(SiteLearning, NotesReachThePersonAndMustBeEarnedAfterDone) {
    EXPECT_EQ(note(R"({"name":"a"})"), "no demonstration to comment on");
    enter("recording");
    note(R"({"name":"a","status":"building"},{"name":"b","status":"building"})");
    browser->receive();
    note(R"({"name":"b","title":"Bills","description":"All of them","status":"great"})");
    EXPECT_EQ(json_text(browser->receive()["items"][1]),
              R"({"name":"b","title":"Bills","description":"All of them","status":"building","keep":true})");

    enter("done");
    browser->on_call([](const Json&) { return fetched(404, ""); });
    try_it(R"({"endpoint":"bills"})");
    browser->on_call([](const Json&) { return fetched(200, ""); });
    try_it(R"({"endpoint":"orders"})");
    const std::pair<const char*, const char*> refused[] = {
        {"", "actions: 1 to 12 entries {name, title, description, status?}"},
        {R"({"name":"a","status":"blocked"},{"name":"Big"})",
         "name 'Big': lowercase letters, digits, _ (starts with a letter)"},
        {R"({"name":"c"})", "ONE action at a time: finish the first (tested or blocked), then start the next"},
        {R"({"name":"b","status":"tested","endpoint":"bills"})",
         R"('b' cannot be "tested": no successful site_learn_try for endpoint 'bills' yet. )"
         R"(A write you cannot try: how="demonstrated".)"}};
    for (const auto& [actions, text] : refused) EXPECT_EQ(note(actions), text);
    EXPECT_EQ(json_text(status()["understood"]), R"(["a [building]","b [building]"])");

    note(R"({"name":"a","status":"tested"},{"name":"b","status":"tested","endpoint":"bills","how":"demonstrated"})");
    EXPECT_EQ(json_text(status()["understood"]), R"(["a [tested]","b [tested]"])");
    for (char name = 'c'; name < 'm'; ++name) note(json_text({{"name", std::string(1, name)}}));
    EXPECT_EQ(note(R"({"name":"thirteenth"})")["shown_to_the_person"].back(), "l");
}

TEST_F(SiteLearning, OnlyTheBrowserThatWasAskedAnswersOrEndsACall) {
    enter("done");
    auto answer = begin_try();
    const auto call_id = browser->receive()["id"];
    Companion other(server.url(""), "bob@example.com");
    other.tell({{"t", "fetched"}, {"id", call_id}, {"status", 200}, {"body", "forged"}});
    other.conversation().socket().close();
    other.conversation().wait_for_end();
    browser->tell({{"t", "fetched"}, {"id", json_text(call_id)}, {"status", 200}, {"body", "under a text"}});
    browser->tell({{"t", "fetched"}, {"id", call_id}, {"status", 200}, {"body", "true"}});
    EXPECT_EQ(answer.get()["body"], "true");

    answer = begin_try();
    browser->receive();
    Companion newer(server.url(""), "ana@example.com");
    EXPECT_THAT(text_or_empty(answer.get()), StartsWith("the browser did not answer in time"));
    answer = begin_try();
    newer.receive();
    newer.conversation().socket().close();
    EXPECT_THAT(text_or_empty(answer.get()), StartsWith("the browser did not answer in time"));
    EXPECT_THAT(text_or_empty(try_it()), StartsWith("the browser is not connected"));
}

TEST_F(SiteLearning, AStopEndsEveryWaitAtOnce) {
    enter("done");
    auto tried = begin_try();
    browser->receive();
    enter("recording");
    auto followed = std::async(std::launch::async, [this] { error_of([this] { tool("status"); }); });
    EXPECT_EQ(followed.wait_for(std::chrono::milliseconds(200)), std::future_status::timeout);
    const auto signalled = std::chrono::steady_clock::now();
    server.signal(SIGTERM);
    EXPECT_EQ(server.wait(), 0) << server.output();
    EXPECT_LT(std::chrono::steady_clock::now() - signalled, std::chrono::seconds(15));
    EXPECT_TRUE(tried.get().is_string());
}

}  // namespace
}  // namespace tavro::test
