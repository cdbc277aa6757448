/*
 * Sends commands to the application over /invoke/ and checks what reaches a scripted server and
 * what comes back to the window. Most tests are tables: a row names a command with its JSON
 * arguments, and the loop compares the recorded request or the reply as exact text, member order
 * included. The Listener is both the script and the record: on sets the answer for a path, and
 * take hands over the requests recorded so far and forgets them. Usage events arrive at
 * /local/track on their own schedule, so the tables leave that path out of their comparison. The
 * last test calls the status line directly, without an application.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "app/status.h"
#include "scripted_server.h"

namespace tavro::test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// One row of the two large tables. What expected means depends on the test: the recorded request
// as method, target and body, or the text of the refusal.
struct Case {
    std::string command;
    std::string arguments;
    std::string expected;
};

// Makes texts that sit exactly on a length limit or one past it, such as 41 and 42 letters for a
// workspace or 600 and 601 for a cursor.
std::string letters(std::size_t count) { return std::string(count, 'a'); }

TEST(Commands, EachForwardedOneMakesOneRequest) {
    // The rows also fix how arguments are reduced. Unknown ones are dropped, absent ones become
    // null in a body or an empty workspace in a query, and an empty table or cursor is left out.
    // In connection_action the outer workspace W_1 replaces the one inside the body. The catalog
    // query is percent-encoded by UTF-8 byte, so é becomes %C3%A9, while / and ~ stay as they are.
    const Case cases[] = {
        {"workspace_api", R"({"path":"/workspaces","method":"GET","extra":1})",
         R"(POST /local/api {"method":"GET","path":"/workspaces","body":null})"},
        {"overview", "", "GET /local/overview?workspace="},
        {"overview", R"({"workspace":")" + letters(41) + "\"}", "GET /local/overview?workspace=" + letters(41)},
        {"data_part", R"({"part":"rows","workspace":"ws-1","table":"orders"})",
         "GET /local/data?workspace=ws-1&part=rows&table=orders"},
        {"data_part", R"({"part":"tables","workspace":null,"table":""})", "GET /local/data?workspace=&part=tables"},
        {"local_space", R"({"slug":"Any Thing"})", R"(POST /local/spaces {"slug":"Any Thing"})"},
        {"backup_now", R"({"workspace":"ws-1"})", "POST /local/backup?workspace=ws-1"},
        {"connectors_state", R"({"workspace":"ws-1"})", "GET /local/connectors?workspace=ws-1"},
        {"connector_secrets", R"({"connector":"crm","values":null})",
         R"(POST /local/connectors/secrets {"workspace":"","connector":"crm","values":null})"},
        {"connection_action", R"({"workspace":"W_1","body":{"workspace":"other","action":"check"}})",
         R"(POST /local/connections {"workspace":"W_1","action":"check"})"},
        {"extensions", R"({"action":"list","id":"../x"})", "GET /local/extensions"},
        {"extensions", R"({"action":"install","id":"Search_2"})", "POST /local/extensions/Search_2/install?workspace="},
        {"mcp_catalog", R"({"q":"crm tools&é=+/~","cursor":""})",
         "GET /local/mcp/catalog?q=crm%20tools%26%C3%A9%3D%2B%2F~"},
        {"mcp_catalog", R"({"q":")" + letters(200) + R"(","cursor":")" + letters(600) + "\"}",
         "GET /local/mcp/catalog?q=" + letters(200) + "&cursor=" + letters(600)},
        {"mcp_probe", R"({"url":""})", R"(POST /local/mcp/probe {"workspace":null,"url":""})"},
        {"mcp_oauth_start", R"({"workspace":"ws-1","url":"u"})",
         R"(POST /local/mcp/oauth/start {"workspace":"ws-1","url":"u"})"},
        {"mcp_review", R"({"url":"u"})", R"(POST /local/mcp/review {"workspace":null,"url":"u","answer":null})"},
        {"mcp_disconnect", R"({"url":"u"})", R"(POST /local/mcp/disconnect {"workspace":null,"url":"u"})"},
        {"mcp_server", R"({"action":"bring_in","url":"u","tool":"t"})",
         R"(POST /local/mcp/bring_in {"workspace":null,"url":"u","token":null,"tool":"t"})"},
        {"mcp_connections", R"({"workspace":"ws-1"})", "GET /local/mcp/connections?workspace=ws-1"},
        {"show_workspace", R"({"workspace":"ws-1"})", R"(POST /local/spaces/shown {"workspace":"ws-1"})"},
        {"account_login", "{}", "POST /local/login"},
    };
    ScriptedApp app(kStay);
    auto& server = app.listen();
    for (const auto& [command, arguments, request] : cases) {
        EXPECT_EQ(app->send("POST", "/invoke/" + command, arguments).status, 200) << command;
        // Passing false turns the filter round: everything except /local/track is taken. Since
        // take also empties the record, each row sees just its own requests, and ElementsAre with
        // one element rules out a second one.
        EXPECT_THAT(server.take("/local/track", false), ElementsAre(request));
    }
}

TEST(Commands, BadArgumentsAreRefusedBeforeAnythingIsSent) {
    // Three rows share this text: a wrong element type and a repeated member are reported in the
    // same way, by describing the whole struct.
    const std::string bad_settings =
        "command save_settings: the argument settings must be a struct Settings: workspace (a text), rights (a list of "
        "texts) and data_dir (a text), each once";
    // Some rows hold two mistakes and so fix the order of the checks: the workspace is looked at
    // before the part, and the part before the table. The search limit counts bytes: é takes two,
    // so with 199 letters it makes 201 and is refused, although it is 200 characters. Spaces, line
    // breaks and ../ are refused because they would change the request line or the path.
    const Case cases[] = {
        {"Overview", "{}", "unknown command Overview"},
        {"overview", "[]", "command overview: the arguments must be a JSON object"},
        {"overview", R"({"workspace":1})", "command overview: the argument workspace must be a text"},
        {"mcp_catalog", R"({"q":""})", "command mcp_catalog: the argument cursor is missing"},
        {"mcp_probe", R"({"url":null})", "command mcp_probe: the argument url must be a text"},
        {"connector_secrets", R"({"connector":"c"})", "command connector_secrets: the argument values is missing"},
        {"save_settings", R"({"settings":{"rights":[1]}})", bad_settings},
        {"save_settings", R"({"settings":{"workspace":"a","workspace":"b"}})", bad_settings},
        {"save_settings", R"({"settings":{"rights":["admin"]}})", "unknown right: admin"},
        {"overview", R"({"workspace":")" + letters(42) + "\"}", "bad workspace"},
        {"overview", R"({"workspace":"a\n"})", "bad workspace"},
        {"connectors_state", R"({"workspace":"a HTTP/1.0"})", "bad workspace"},
        {"data_part", R"({"part":"row","workspace":"A"})", "bad workspace"},
        {"data_part", R"({"part":"rows&x","table":"A"})", "unknown part"},
        {"data_part", R"({"part":"rows","table":")" + letters(65) + "\"}", "bad table name"},
        {"connection_action", R"({"body":{"action":"rename"}})", "bad action"},
        {"connection_action", R"({"body":["save"]})", "bad action"},
        {"extensions", R"({"action":"update"})", "unknown action"},
        {"extensions", R"({"action":"remove"})", "unknown extension"},
        {"extensions", R"({"action":"remove","id":"../logout"})", "unknown extension"},
        {"mcp_catalog", R"({"cursor":"","q":"é)" + letters(199) + "\"}", "search text too long"},
        {"mcp_catalog", R"({"q":"","cursor":")" + letters(601) + "\"}", "search text too long"},
        {"mcp_server", R"({"action":"disconnect","url":"u"})", "unknown action"},
    };
    ScriptedApp app(kStay);
    auto& server = app.listen();
    // Several rows are refused save_settings calls, so the settings are compared with this copy at
    // the end to show that no part of them was stored.
    const auto before = app->state();
    for (const auto& [command, arguments, refusal] : cases) {
        const auto response = app->send("POST", "/invoke/" + command, arguments);
        EXPECT_EQ(response.status, 400);
        EXPECT_EQ(response.body, json_text({{"error", refusal}})) << arguments;
    }
    // One check after the loop covers all rows: a request sent by any of them would still be in
    // the record.
    EXPECT_THAT(server.take("/local/track", false), IsEmpty());
    EXPECT_EQ(app->state()["settings"], before["settings"]);
}

TEST(Commands, TheServersAnswerIsPassedOnAndItsRefusalBecomesTheText) {
    const struct {
        int status;
        std::string body;
        std::string reply;
    } cases[] = {
        {200, R"({"z":1,"a":[2]})", R"({"z":1,"a":[2]})"},
        {302, "", "null"},
        {404, R"({"error":"x"})", R"({"error":"x"})"},
        {400, R"({"error":{}})", R"({"error":"the core answered HTTP 400"})"},
        {500, "oops", R"({"error":"the core answered HTTP 500"})"},
    };
    ScriptedApp app(kStay);
    auto& server = app.listen();
    for (const auto& [status, body, reply] : cases) {
        server.on("/local/overview", status, body);
        const auto response = app->send("POST", "/invoke/overview");
        // The window sees just two statuses. A refusal is 400 whatever the server said, so its 404
        // and 500 both arrive as 400.
        EXPECT_EQ(response.status, status < 400 ? 200 : 400);
        EXPECT_EQ(response.body, reply);
    }
}

TEST(Commands, ARefusalThatTheWindowActsOnIsAnAnswer) {
    // The same 401 is treated differently for these two. Reading the list yields sign_in_refused,
    // which the window can act on, while adding a workspace yields a plain refusal. A 401 that
    // carries its own error text is a plain refusal for the list as well.
    const std::string list = R"({"method":"GET","path":"/workspaces"})",
                      add = R"({"method":"POST","path":"/workspaces"})";
    const struct {
        std::string command;
        std::string arguments;
        int status;
        std::string body;
        std::string reply;
    } cases[] = {
        {"workspace_api", list, 401, "", R"({"sign_in_refused":true,"error":"the core answered HTTP 401"})"},
        {"workspace_api", add, 401, "", R"({"error":"the core answered HTTP 401"})"},
        {"workspace_api", list, 401, R"({"error":"not signed in"})", R"({"error":"not signed in"})"},
        {"workspace_api", list, 502, R"({"error":"x","workspaces":[]})", R"({"workspaces":[],"error":"x"})"},
        {"mcp_oauth_start", R"({"url":"u"})", 400, R"({"error":"x","needs_setup":true})",
         R"({"error":"x","needs_setup":true})"},
        {"mcp_oauth_start", R"({"url":"u"})", 400, R"({"error":"x","needs_setup":false})", R"({"error":"x"})"},
    };
    ScriptedApp app(kStay);
    auto& server = app.listen();
    for (const auto& [command, arguments, status, body, reply] : cases) {
        server.on(command == "workspace_api" ? "/local/api" : "/local/mcp/oauth/start", status, body);
        const auto response = app->send("POST", "/invoke/" + command, arguments);
        EXPECT_EQ(response.body, reply);
        // A reply with a member besides error counts as an answer and gets 200, since the window
        // needs that member. A reply with error alone is a refusal and gets 400.
        EXPECT_EQ(response.status, parse_json(reply)->size() > 1 ? 200 : 400);
    }
}

TEST(Commands, TheFirstFiftyUsageEventsWaitForTheServerInTheirOrder) {
    const auto event = [](int number) { return Json{{"action", std::to_string(number)}, {"outcome", "ok"}}; };
    // Each take empties the record, so the batches are collected over several polls until count is
    // reached. More than count may come back, and the exact comparisons of the callers then fail.
    const auto events_at = [](Listener& server, std::size_t count) {
        std::vector<std::string> seen;
        EXPECT_TRUE(eventually([&] {
            std::ranges::copy(server.take("/local/track"), std::back_inserter(seen));
            return seen.size() >= count;
        }));
        return seen;
    };
    const std::string start = R"(POST /local/track {"action":"engine_start","outcome":"ok"})";
    ScriptedApp app(kStay);
    // The listener holds the port and has its answer of 500 before the file listening is written.
    // The very first event therefore meets a server that refuses it.
    Listener refusing(app.starting_port());
    refusing.on("/local/track", 500, "");
    write_file(app.session.home() / "listening", "");
    EXPECT_THAT(events_at(refusing, 2), ElementsAre(start, start)) << "what is held is tried once more after a start";
    for (int number = 0; number < 60; ++number) app->invoke("track_event", event(number));
    // All 60 events must have been tried and refused before the lock. Otherwise some could still
    // be on their way when the next server starts, and the order there would be open.
    events_at(refusing, 60);

    app->invoke("lock_now");
    app->invoke("restart_engine");
    auto& server = app.listen();
    std::vector<std::string> expected = {start};
    // Fifty events are held, first come first kept: 0 to 49 arrive after the start event, and 50
    // to 59 are dropped. Were the oldest dropped instead, the list would begin at 10.
    for (int number = 0; number < 50; ++number) expected.push_back("POST /local/track " + json_text(event(number)));
    EXPECT_EQ(events_at(server, expected.size()), expected);
    // Whatever was still to come would come before this one.
    app->invoke("track_event", event(100));
    EXPECT_THAT(events_at(server, 1), ElementsAre("POST /local/track " + json_text(event(100))));
}

TEST(Commands, SigningOutUnderAnUnhealthyServerNeverGoesAroundIt) {
    ScriptedApp app(kStay);
    auto& server = app.listen();
    const auto link_file = app.session.app_folder() / "data/gateway-core.json";
    create_directories(link_file.parent_path());
    write_file(link_file, "signed in");
    // The server is there but reports itself unhealthy and refuses the sign-out. The application
    // must pass on that refusal and leave the link file alone, as a server that still runs may be
    // using it.
    server.on("/health", 503, "");
    server.on("/local/logout", 500, R"({"error":"busy"})");

    EXPECT_EQ(app->refusal("account_logout"), "busy");
    EXPECT_TRUE(exists(link_file));

    // After the lock there is no server to ask, so the same command removes the link file itself
    // and succeeds.
    app->invoke("lock_now");
    app->invoke("account_logout");
    EXPECT_FALSE(exists(link_file));
    EXPECT_EQ(json_text(app->state()["account"]), R"({"signed_in":false,"email":"","relay":"stopped"})");

    // This makes a folder with something in it where the link file would be, so that its removal
    // fails. The failure must reach the user as a refusal and not pass for a sign-out.
    create_directories(link_file / "in the way");
    EXPECT_EQ(app->refusal("account_logout"), "Could not sign out: Directory not empty");
}

TEST(StatusLine, TellsTheAccountOfARunningServer) {
    // The account is read strictly and in order. The text "true" is not the value true, so the
    // second row is not signed in and its relay no longer matters. Signed in without a known relay
    // state means still connecting.
    const std::pair<const char*, const char*> cases[] = {
        {"null", "○ Not signed in: open the window"},
        {R"({"signed_in":"true","relay":"replaced"})", "○ Not signed in: open the window"},
        {R"({"signed_in":true})", "◐ Connecting…"},
        {R"({"signed_in":true,"relay":"replaced"})", "⚠ Another Mac took this account: restart to take it back"},
        {R"({"signed_in":true,"relay":"connected","email":"a@b"})", "● Connected as a@b"},
    };
    for (const auto& [account, line] : cases)
        EXPECT_EQ(desktop::status_line({.available = true, .running = true}, parse_json(account).value()), line);
}

}  // namespace
}  // namespace tavro::test
