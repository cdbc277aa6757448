/*
 * Follows the connector builder as an agent drives it in a chat: each report hands in the result
 * of one task and the answer names the next, until a connector is checked and done. The token is
 * typed through the admin route, apart from the agent, and a provider that accepts one token
 * decides whether it works. What the agent hears is collected, so the test can show that no token
 * reached it.
 */
#include <gmock/gmock.h>

#include <future>

#include "base/json_view.h"
#include "support/agent.h"
#include "support/connector_spec.h"
#include "support/eventually.h"
#include "support/peer.h"

namespace tavro::test {
namespace {

using testing::HasSubstr;
using testing::Not;

// Ana's chat program shows no screen, so her agent asks her in the chat, and she types the token in the console.
struct ChatBuilder : testing::Test {
    Peer provider{[](const KeptRequest& request) {
        if (request.header("authorization") != "Bearer right-4711") return Reply::status(401);
        return Reply::json(*parse_json(R"([{"id":1,"name":"Ada"}])"));
    }};
    ServerProcess server{
        {{"TAVRO_ALLOW_LOCAL", "1"}, {"CORE_DEFAULT_RIGHTS", "read,write,schema"}, {"TAVRO_BUILDER_WAIT_MS", "300"}}};
    Agent ana{server, "ana@example.com"};
    Json id;
    std::string heard;  // all that the agent was told

    // Agent calls go through here so that heard stays complete; a direct ana.call() would slip
    // past the final check for tokens.
    Json tell(const std::string& tool, const Json& arguments) {
        auto answer = ana.call(tool, arguments);
        heard += json_text(answer);
        return answer;
    }
    Json step(Json arguments = Json::object()) {
        // Needs the id that reach_secrets() takes from the open call.
        arguments["session"] = id;
        return tell("connector_builder_step", arguments);
    }
    Json act(const Json& action) { return step({{"do", action}}); }
    Json report(const std::string& kind, const Json& result) {
        return step({{"report", {{"kind", kind}, {"result", result}}}});
    }
    void type_in_console(const std::string& token) {
        const Json body = {{"values", {{"token", token}}}};
        // ASSERT_EQ works only in a function that returns void, and a failure leaves this
        // function, not the test.
        ASSERT_EQ(server.send("PUT", "/admin/connectors/crm/secrets", kAdminToken, json_text(body)).status, 200);
    }
    static std::string message(const Json& answer) { return JsonView(answer).text("message"); }
    static std::string kind(const Json& answer) { return JsonView(answer)["task"].text("kind"); }

    void reach_secrets() {
        id = tell("connector_builder_open", {{"name", "Crm"}, {"domain", "crm.localhost"}}).at("session");
        report("docs", {{"docs_url", "https://docs.example"}});
        const Json method = {{"kind", "token"},
                             {"label", "App token"},
                             {"how_to_get_url", "https://docs.example/t"},
                             {"how_to_get_summary", "Click."}};
        EXPECT_EQ(kind(report("auth_methods", {{"methods", {method}}})), "auth_choice");
        EXPECT_EQ(kind(report("auth_choice", {{"index", 0}})), "entities");
        EXPECT_EQ(kind(report("entities", {{"entities", {{{"name", "deals"}}}}})), "entity_choice");
        EXPECT_EQ(kind(report("entity_choice", {{"names", {"deals"}}})), "entity");

        auto stream = stream_spec("deals", R"({"target_table":"crm_deals","batching":{"strategy":"list_page"}})");
        // The stream is defined before the entity is reported done, as that report names the
        // stream.
        act({{"op", "define"},
             {"spec",
              {{"base_url", provider.url()},
               {"auth", {{"kind", "bearer"}, {"secret", "token"}}},
               {"auth_check", {{"path", "/me"}}},
               {"secrets", {{{"name", "token"}, {"label", "App token"}}}},
               {"streams", {stream}}}}});
        EXPECT_EQ(kind(report("entity", {{"entity", "deals"}, {"status", "done"}, {"stream", "deals"}})), "secrets");
    }
};

TEST_F(ChatBuilder, ReachesACheckedConnectorByOneToolAndTheConsole) {
    ASSERT_TRUE(server.healthy()) << server.output();
    reach_secrets();
    EXPECT_THAT(message(step()), HasSubstr("(wait 1 of 6)"));
    type_in_console("wrong-4711");
    EXPECT_EQ(kind(step()), "verify");

    // The provider refuses the token, which the agent cannot mend.
    const auto refused = report("verify", {{"status", "failed"}, {"note", "401 invalid key"}});
    EXPECT_THAT(message(refused), HasSubstr("Crm refuses the access that was typed"));
    EXPECT_EQ(kind(refused), "secrets");
    // While the person types, the agent may be told to call again.
    auto waiting = std::async(std::launch::async, [&] { return eventually([&] { return kind(step()) == "verify"; }); });
    // Until get() returns, the other thread calls step() and appends to heard, so this thread may
    // use the console but not tell().
    type_in_console("right-4711");
    EXPECT_TRUE(waiting.get());

    // The provider answers with a single person, hence one fetched row.
    EXPECT_EQ(act({{"op", "run"}, {"stream", "deals"}})["result"]["result"]["fetched"], 1);
    EXPECT_EQ(report("verify", {{"status", "ok"}})["status"], "done");
    // Both tokens, the wrong and the right one, end in -4711, so one search covers them.
    EXPECT_THAT(heard, Not(HasSubstr("-4711")));
}

}  // namespace
}  // namespace tavro::test
