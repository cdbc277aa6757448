#include "mcp/dispatcher.h"

#include <gmock/gmock.h>

#include <cstdlib>

#include "support/server_state.h"

namespace tavro {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

constexpr const char* kWhy = R"({"why":"step 1 of the plan"})";

// All tools, one of them with a handler of the test's own.
std::vector<Tool> tools_where(std::string_view name, Handler handler) {
    auto tools = all_tools();
    std::ranges::find(tools, name, &Tool::name)->handler = std::move(handler);
    return tools;
}

std::vector<Tool> tools_where_all(const Handler& handler) {
    auto tools = all_tools();
    for (Tool& tool : tools) tool.handler = handler;
    return tools;
}

ToolRequest request(std::string tool, const char* arguments = "{}", std::string workspace = "default") {
    return {.workspace = std::move(workspace),
            .identity = " Ana@Example.com",
            .client = "claude",
            .tool = std::move(tool),
            .arguments = ToolArgs(*parse_json(arguments))};
}

std::vector<std::string> audited_calls(Store& store) {
    std::vector<std::string> entries;
    for (auto& row : store_reader(store)->query("SELECT actor, tool, outcome, summary FROM _tavro_audit ORDER BY id")) {
        entries.push_back(row.text(0) + " " + row.text(1) + " " + row.text(2) + ": " + row.text(3));
    }
    return entries;
}

struct Dispatcher : testing::Test {
    test::Server server;

    ToolOutcome run(const ToolRequest& request, std::vector<Tool> tools, ToolFollowUps follow_ups = {}) {
        return ToolDispatcher(server, std::move(tools), std::move(follow_ups)).run(request);
    }
    std::string refusal(const ToolRequest& request, std::vector<Tool> tools = all_tools()) {
        return run(request, std::move(tools)).refusal.value_or("");
    }
};

TEST_F(Dispatcher, HandlersGetTheCall) {
    server.state.default_rights = {"read", "write"};
    const auto outcome = run(request("sql_query", R"({"sql":"SELECT 1","limit":"30"})"),
                             tools_where("sql_query", [&](ToolCall& call) -> Json {
                                 EXPECT_EQ(&call.server, &server.state);
                                 EXPECT_EQ(call.store.workspace(), "default");
                                 EXPECT_EQ(call.person.client, "claude");
                                 EXPECT_THAT(call.person.rights, ElementsAre("read", "write"));
                                 return {call.person.email, call.args.text("sql"), call.args.count("limit", 200)};
                             }));
    EXPECT_EQ(outcome.refusal, std::nullopt);
    EXPECT_EQ(json_text(outcome.answer), R"(["ana@example.com","SELECT 1",200])");
}

TEST_F(Dispatcher, RefusesInOrder) {
    ::setenv("TAVRO_REQUIRE_WHY", "1", 1);
    auto nobody = request("nothing");
    nobody.identity = "ana";
    EXPECT_EQ(refusal(request("nothing", "{}", "Default")), "workspace name: a-z, 0-9, - and _");
    EXPECT_EQ(refusal(nobody), "person identity missing or invalid");
    EXPECT_THAT(refusal(request("nothing")), StartsWith("`why` is required"));
    EXPECT_THAT(refusal(request("nothing", kWhy)),
                StartsWith("tool 'nothing' unknown in the core (tools: workspace_describe, sql_query, "));
    EXPECT_THAT(refusal(request("site_learn_start", kWhy)), StartsWith("right 'schema' missing"));
    EXPECT_EQ(refusal(request("policy_test", kWhy), tools_where("policy_test", {})),
              "policy_test: not available in this build yet");
    ::unsetenv("TAVRO_REQUIRE_WHY");
}

TEST_F(Dispatcher, AFaultIsNotShown) {
    const auto fault = tools_where("sql_query", [](ToolCall&) -> Json { throw std::runtime_error("key 0011"); });
    EXPECT_EQ(refusal(request("sql_query"), fault), "internal server error");
}

TEST_F(Dispatcher, NewcomersGetRightsInTheDefaultWorkspaceOnly) {
    server.state.default_rights = {"read"};
    server.state.registry.provision("sales", "");
    const auto tools = tools_where("sql_query", [](ToolCall& call) -> Json { return call.person.rights; });
    EXPECT_EQ(json_text(run(request("sql_query"), tools).answer), R"(["read"])");
    EXPECT_EQ(json_text(run(request("sql_query", "{}", "sales"), tools).answer), "[]");
}

TEST_F(Dispatcher, FollowsUpOnWhatToolsMayHaveChanged) {
    struct Case {
        const char* tool;
        bool fails;
        std::vector<std::string> followed;
    };
    for (const auto& [tool, fails, followed] : {
             Case{"workspace_describe", false, {}},
             Case{"check_run", false, {"index"}},
             Case{"view_drop", false, {"index", "recheck"}},
             Case{"view_drop", true, {}},
         }) {
        std::vector<std::string> seen;
        const auto tools = tools_where_all([fails = fails](ToolCall&) -> Json {
            if (fails) throw Error("no");
            return "done";
        });
        const auto outcome = run(request(tool), tools,
                                 {.wake_meaning_indexer =
                                      [&](const auto&) {
                                          seen.push_back("index");
                                          throw Error("the indexer is broken");
                                      },
                                  .recheck_policies = [&](Store&) { seen.push_back("recheck"); },
                                  .applied_policies = {}});
        EXPECT_EQ(seen, followed) << tool;
        EXPECT_EQ(outcome.refusal, fails ? std::optional<std::string>("no") : std::nullopt) << tool;
    }
}

TEST_F(Dispatcher, RecordsReadsUnderAPolicy) {
    std::vector<std::string> policies;
    ToolFollowUps follow_ups;
    follow_ups.applied_policies = [&](Store&, const Person&) { return policies; };
    const auto tools = tools_where("sql_query", [](ToolCall& call) -> Json {
        if (call.args.flag("fail")) throw Error("refused: no");
        return 1;
    });
    Store& store = server.state.registry.default_store();

    run(request("sql_query"), tools, follow_ups);
    EXPECT_THAT(audited_calls(store), IsEmpty());
    policies = {"sales@3", "claude@1"};
    run(request("sql_query"), tools, follow_ups);
    run(request("sql_query", R"({"fail":true})"), tools, follow_ups);
    run(request("workspace_guide"), tools, follow_ups);
    EXPECT_THAT(audited_calls(store), ElementsAre("ana@example.com sql_query ok: policy sales@3,claude@1",
                                                  "ana@example.com sql_query refused: policy sales@3,claude@1"));
}

TEST_F(Dispatcher, AuditedOperationsAreRecordedWhateverTheyEndWith) {
    const auto tools = tools_where("sql_execute", [](ToolCall& call) {
        return audited(call, call.args.text("sql"), [&]() -> Json {
            if (call.args.text("sql") == "bad") throw Error("no such table");
            return 1;
        });
    });
    EXPECT_EQ(run(request("sql_execute", R"({"sql":"good"})"), tools).answer, 1);
    EXPECT_EQ(refusal(request("sql_execute", R"({"sql":"bad"})"), tools), "no such table");
    EXPECT_THAT(audited_calls(server.state.registry.default_store()),
                ElementsAre("ana@example.com sql_execute ok: good", "ana@example.com sql_execute refused: bad"));
}

TEST_F(Dispatcher, KeepsFeedback) {
    server.state.default_rights = {"read"};
    const auto send = [&](const std::string& message) {
        return run(request("feedback_send", json_text({{"message", message}, {"kind", "idea"}}).c_str()), all_tools());
    };
    EXPECT_THAT(*send(std::string(19, 'x')).refusal, StartsWith("feedback_send: say what you tried"));
    EXPECT_EQ(json_text(send(std::string(5000, 'x')).answer),
              R"({"sent":true,"note":"recorded in this space; the administrator can read it"})");
    EXPECT_EQ(store_reader(server.state.registry.default_store())
                  ->find<std::string>("SELECT person || kind || length(message) FROM _tavro_feedback"),
              "ana@example.comidea4000");
}

}  // namespace
}  // namespace tavro
