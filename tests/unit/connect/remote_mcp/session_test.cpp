#include "remote_mcp/session.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "remote_mcp/rpc_answer.h"
#include "support/remote_peer.h"
#include "support/space.h"

namespace tavro::test {
namespace {

using testing::HasSubstr;

constexpr const char* kNoResponse = "the server's answer is not a JSON-RPC response";

TEST(RpcAnswer, FindsTheResponseOfItsRequestOrSaysThatThereIsNone) {
    constexpr const char *kEvents = "Text/Event-Stream; charset=utf-8", *kJson = "application/json";
    constexpr const char* kNoEvent = "the server's event stream carried no answer to the request";
    const struct {
        const char* type;
        std::string body, expected;
    } cases[] = {
        {kJson, R"([{"id":2,"result":"other"},{"id":1,"method":"ping"},{"id":1,"result":"yes"}])", "yes"},
        {kJson, R"([{"id":1,"error":null},{"id":1,"result":"yes","error":null}])", "yes"},
        {kJson, R"({"id":"1","result":"no"})", kNoResponse},
        {kJson, R"({"id":1.0,"result":"no"})", kNoResponse},
        {kJson, std::string(1'000'000, '['), kNoResponse},
        {"", "data: {\"id\":1,\"result\":\"no\"}\n\n", kNoResponse},
        {kEvents,
         ": hello\n\ndata:\n\ndata: {\"method\":\"progress\"}\n\ndata: prose\n\n"
         "event: message\ndata: {\"id\":1,\ndata:\"result\":\"yes\"}\n\n",
         "yes"},
        {kEvents, "data: {\"id\":2,\"result\":\"no\"}\r\n\r\nid: 7\r\ndata: [{\"id\":1,\"result\":\"yes\"}]", "yes"},
        {kEvents, "data: {\"id\":1,\n\ndata: \"result\":\"no\"}\n\n", kNoEvent},
        {kEvents, R"({"id":1,"result":"no"})", kNoEvent},
    };
    for (const auto& [type, body, expected] : cases) {
        std::string result;
        const auto error = error_of([&] {
            RpcAnswerReader reader(1, [](const Json&) {});
            reader.begin(type);
            // A piece may end anywhere.
            for (std::size_t at = 0; at < body.size(); at += 5) reader.add(std::string_view(body).substr(at, 5));
            result = reader.response().at("result");
        });
        EXPECT_EQ(result + error, expected) << body.substr(0, 200);
    }
}

struct McpSession : testing::Test {
    RemotePeer remote;
    net::HttpClient http{net::LocalAddresses::allowed};
    McpSessionCloser closer{http};
    std::chrono::milliseconds timeout{30'000};

    McpClientSession session(const std::string& token = "the-secret") { return session_over(http, token); }
    McpClientSession session_over(net::HttpClient& client, const std::string& token = "the-secret") {
        const auto mask = [](std::string_view text) { return replace_all(text, "the-secret", "***"); };
        return {client,
                closer,
                {remote.address(), {{"Authorization", "Bearer " + token}}, "check the secret", mask, {}, timeout}};
    }
    std::string failure_of(const Reply& reply) {
        remote.on("/mcp", reply);
        return error_of([&] { session().open(); });
    }
    // The id, the session and the version of each request.
    std::string sent() {
        std::string text;
        for (const auto& request : remote.requests()) {
            text += json_text(member(request.json(), "id")) + "," + request.header("mcp-session-id") + "," +
                    request.header("mcp-protocol-version") + " ";
        }
        return text;
    }
};

TEST_F(McpSession, CarriesTheNewestSessionIdAndEndsWithADelete) {
    remote.session_id = "first";
    {
        auto open = session();
        open.open();
        remote.queue({Reply::status(500).header("mcp-session-id", "second")});
        EXPECT_EQ(error_of([&] { open.list_tools(); }), "the MCP server answered HTTP 500");
        remote.queue({Reply::status(503).header("mcp-session-id", "caf\xc3\xa9")});
        EXPECT_EQ(error_of([&] { open.list_tools(); }), "the MCP server answered HTTP 503");
    }
    const auto requests = remote.wait_for_requests(5);
    EXPECT_EQ(sent(), "1,, null,first,2025-06-18 2,first,2025-06-18 3,second,2025-06-18 null,second, ");
    EXPECT_EQ(requests[0].body,
              R"({"jsonrpc":"2.0","id":1,"method":"initialize","params":{"protocolVersion":"2025-06-18",)"
              R"("capabilities":{},"clientInfo":{"name":"tavro-core","version":"1"}}})");
    EXPECT_EQ(requests[0].header("user-agent"), "tavro-core/1");
    EXPECT_EQ(requests[4].method + " " + requests[4].header("authorization"), "DELETE Bearer the-secret");
    EXPECT_THAT(requests[4].header("user-agent"), testing::StartsWith("Tavro/"));
}

TEST_F(McpSession, NamesTheVersionWithoutASessionOnlyWhenItIsAnother) {
    session().open();
    remote.queue({Reply::json({{"id", 1}, {"result", {{"protocolVersion", "2024-11-05"}}}})});
    session().open();
    EXPECT_EQ(sent(), "1,, null,, 1,, null,,2024-11-05 ");
}

TEST_F(McpSession, EndsAnEndlessToolListAfterTwentyPages) {
    remote.on("/mcp", [](const KeptRequest& request) {
        return rpc_result(request, {{"tools", {request.json()["params"]}}, {"nextCursor", "more"}});
    });
    const Json tools = session().list_tools();
    ASSERT_EQ(tools.size(), 20);
    EXPECT_EQ(json_text(tools[0]) + json_text(tools[19]), R"({}{"cursor":"more"})");
}

TEST_F(McpSession, AnswersWhatTheServerAsksInTheMiddleOfACall) {
    const std::string asked =
        "data: {\"jsonrpc\":\"2.0\",\"id\":\"p\",\"method\":\"ping\"}\n\n"
        "data: {\"jsonrpc\":\"2.0\",\"id\":7,\"method\":\"roots/list\"}\n\n";
    auto open = session();
    open.open();
    remote.forget_requests();
    remote.on("/mcp", [&](const KeptRequest& request) {
        const Json message = request.json();
        if (message.contains("method"))
            return Reply::stream({asked, "data: {\"id\":2,\"result\":\"done\"}\n\n"})
                .header("content-type", "text/event-stream");
        return Reply::status(202);
    });
    EXPECT_EQ(open.call_tool("slow", {}, false), "done");
    const auto requests = remote.requests();
    ASSERT_EQ(requests.size(), 3U);
    EXPECT_EQ(requests[1].body, R"({"jsonrpc":"2.0","id":"p","result":{}})");
    EXPECT_EQ(json_text(requests[2].json().at("error").at("code")), "-32601");
}

TEST_F(McpSession, SaysHowTheServerMisbehaved) {
    const auto rpc_error = [](const Json& error) { return Reply::json({{"id", 1}, {"error", error}}); };
    const std::string too_large =
        "the MCP server's answer is larger than 4000000 bytes: ask for fewer rows (a smaller page)";
    const std::pair<Reply, std::string> cases[] = {
        {Reply::drop(), "the MCP server could not be reached"},
        {Reply::stream({"{"}).then_drop(), "the MCP server's answer was cut"},
        {Reply::status(307).header("location", remote.url("/elsewhere")),
         "the MCP server redirected the request: redirects are refused (give the final address)"},
        {Reply::status(307).header("location", "/mcp/"),
         "the MCP server redirected the request: redirects are refused (give the final address, " + remote.address() +
             "/)"},
        {Reply::status(403), "the MCP server refused the credentials (HTTP 403): check the secret"},
        {Reply::json({{"error", {{"code", -32600}, {"message", "the-secret\n is old"}}}}, 400),
         "the MCP server answered HTTP 400 (*** is old)"},
        {Reply::endless(std::string(65'536, ' ')), too_large},
        {Reply::text(std::string(4'000'001, ' '), 401), too_large},
        {Reply::text(std::string(4'000'000, ' ')), kNoResponse},
        {Reply::text("{\"id\":1,\"error\":{\"code\":-1,\"message\":\"a\xff\"}}"),
         "the MCP server answered an error: -1 a\xef\xbf\xbd"},
        {rpc_error({{"message", std::string(195, 'x') + "the-secret and more"}}),
         "the MCP server answered an error: null " + std::string(195, 'x') + "*** a"},
    };
    for (const auto& [reply, expected] : cases) EXPECT_EQ(failure_of(reply), expected);
    EXPECT_TRUE(remote.requests("/elsewhere").empty());
}

TEST_F(McpSession, AServerWithoutToolsHasAnEmptyList) {
    remote.on("/mcp", [&](const KeptRequest& request) {
        if (member(request.json(), "method") != "tools/list") return remote.answer(request);
        return Reply::json(
            {{"id", member(request.json(), "id")}, {"error", {{"code", -32601}, {"message", "Method not found"}}}});
    });
    auto open = session();
    open.open();
    EXPECT_EQ(open.list_tools(), Json::array());
    EXPECT_FALSE(open.has_more_tools());
}

TEST_F(McpSession, KeepsItsTimeLimit) {
    timeout = std::chrono::milliseconds::max();
    EXPECT_EQ(error_of([&] { session().open(); }), "");
    timeout = std::chrono::milliseconds(0);
    EXPECT_EQ(failure_of(Reply::silence()), "the MCP server did not answer in time: a call may take 0 s");
    timeout = std::chrono::milliseconds(1500);
    EXPECT_EQ(failure_of(Reply::stream({"data: {\"id\":2,\"result\":{}}\n\n"})
                             .then_silence()
                             .header("content-type", "text/event-stream")),
              "the MCP server did not answer in time: a call may take 1.5 s");
}

// The server takes none of the answers, and each would have a time limit of its own.
TEST_F(McpSession, KeepsItsTimeLimitWhileTheServerAsksAgainAndAgain) {
    timeout = std::chrono::milliseconds(300);
    std::string asked;
    for (int i = 0; i < 100; ++i) asked += "data: {\"id\":\"p\",\"method\":\"ping\"}\n\n";
    remote.on("/mcp", [&](const KeptRequest& request) {
        if (!request.json().contains("method")) return Reply::silence();
        return Reply::stream({asked}).then_silence().header("content-type", "text/event-stream");
    });
    const auto start = std::chrono::steady_clock::now();
    EXPECT_THAT(error_of([&] { session().open(); }), HasSubstr("did not answer in time"));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5)) << "one answer may take so long";
}

TEST_F(McpSession, ReadsAnAnswerWhoseStreamStaysOpenAndKeepsTheConnectionOfOneThatEnds) {
    bool ends = false;
    remote.on("/mcp", [&](const KeptRequest& request) {
        const Json response = {{"id", member(request.json(), "id")}, {"result", {{"tools", {{{"name", "a"}}}}}}};
        const auto event = "data: " + json_text(response) + "\n\n";
        const auto reply = ends ? Reply::text(event) : Reply::stream({event}).then_silence();
        return reply.header("content-type", "text/event-stream");
    });
    auto open = session();
    open.open();
    EXPECT_EQ(open.list_tools().size(), 1U);
    ends = true;
    open.list_tools();
    const auto connections = remote.connections();
    for (int i = 0; i < 5; ++i) EXPECT_EQ(open.list_tools().size(), 1U);
    EXPECT_EQ(remote.connections(), connections);
}

TEST_F(McpSession, SendsNothingWithABrokenTokenOrToAPrivateAddress) {
    EXPECT_EQ(error_of([&] { session("a\r\nx-more: b").open(); }), "the MCP server could not be reached");
    net::HttpClient strict;
    EXPECT_THAT(error_of([&] { session_over(strict).open(); }), HasSubstr("private or local address"));
    EXPECT_TRUE(remote.requests().empty());
}

}  // namespace
}  // namespace tavro::test
