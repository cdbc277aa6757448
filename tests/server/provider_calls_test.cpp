/*
 * Makes connector calls through a running server against a scripted provider and checks both ends:
 * what the provider received and what the caller is told. A test defines the connector, sets the
 * secrets that its auth names, scripts replies and then calls. Queued replies are used up in order
 * before the standing one set by otherwise. An answer comes back as an object and a refusal as a
 * string, and many tests also count the provider's requests to prove that a refused call never
 * left the server.
 */
#include <fmt/format.h>

#include <csignal>
#include <list>
#include <thread>

#include "base/crypto.h"
#include "support/provider_server.h"
#include "support/raw_socket.h"

namespace tavro::test {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

struct ProviderCalls : ProviderServer {
    // A call that unexpectedly succeeds yields a text with this prefix, so the comparison fails
    // and prints the answer instead of throwing on the wrong type.
    std::string refusal(std::string_view arguments = "{}") {
        const Json answer = call(arguments);
        return answer.is_string() ? answer.get<std::string>() : "no refusal: " + json_text(answer);
    }
};

TEST_F(ProviderCalls, SendPathQueryBodyAndHeaders) {
    define(R"({"client_headers":{"user-agent":"Browser/1","X-Shop":"7"}})", "/api");
    // The leading space and the text/plain type are deliberate: the body has to be recognised as
    // JSON by its content.
    provider.otherwise(Reply::text(" [1]").header("content-type", "text/plain"));
    // The method may be in lower case, the fragment is dropped, and the body of a GET is not sent.
    // The path's own x=1 stays in front of the query object's entries.
    EXPECT_EQ(call(R"({"method":"get","path":"/items?x=1#top","query":{"limit":50,"tags":["a"],"q":"a b&c"},
                       "body":{"unsent":1}})"),
              json(R"({"status":200,"content_type":"text/plain","json":[1],"text":"","truncated":false,
                       "note":"one call, not recorded as a run; nothing was written"})"));
    // SEARCH with a trailing slash still counts as a read path, so neither case nor the slash may
    // matter when a POST is judged.
    call(R"({"method":"POST","path":"/contacts/SEARCH/?x=1","body":{"a":1}})");

    const auto sent = provider.requests();
    ASSERT_EQ(sent.size(), 2U);
    // A list is sent as its JSON text, so ["a"] becomes %5B%22a%22%5D. A space becomes %20, and
    // the & inside a value is escaped so that it does not start a new parameter.
    EXPECT_EQ(sent[0].path + "?" + sent[0].query, "/api/items?x=1&limit=50&tags=%5B%22a%22%5D&q=a%20b%26c");
    EXPECT_EQ(sent[0].body, "");
    EXPECT_EQ(sent[0].header("accept"), "application/json, */*;q=0.5");
    EXPECT_EQ(sent[0].header("user-agent"), "Browser/1");
    EXPECT_EQ(sent[0].header("x-shop"), "7");
    EXPECT_EQ(sent[1].method + sent[1].body + sent[1].header("content-type"), R"(POST{"a":1}application/json)");
    // Both calls share one connection, so it is kept open between them.
    EXPECT_EQ(provider.connections(), 1U);
}

TEST_F(ProviderCalls, ReadTextsInTheEncodingOfTheirService) {
    define("{}");
    // Byte 80 under ISO-8859-1 is expected as the euro sign, which is its windows-1252 reading. In
    // the second case the lone FC is read as ü while the valid UTF-8 pair C3 BC is kept, so one
    // body may mix both. A byte order mark is skipped, a quoted charset is understood, and an
    // unknown one falls back to UTF-8.
    const std::tuple<const char*, std::string, const char*> cases[] = {
        {"application/json; charset=ISO-8859-1", "{\"n\":\"M\xFCller \x80\"}", "Müller €"},
        {"application/json; charset=latin1", "{\"n\":\"M\xFCller, M\xC3\xBCnchen\"}", "Müller, München"},
        {"application/json;charset=utf-8", "\xEF\xBB\xBF{\"n\":\"Łódź\"}", "Łódź"},
        {"text/json; charset=\"windows-1251\"", "{\"n\":\"\xCC\xE8\xF0\"}", "Мир"},
        {"application/json; charset=none", "{\"n\":\"é\"}", "é"},
    };
    for (const auto& [type, body, name] : cases) {
        provider.otherwise(Reply::text(body).header("content-type", type));
        EXPECT_EQ(call()["json"]["n"], name) << type;
    }
}

TEST_F(ProviderCalls, OnlyReadBelowTheBaseAddress) {
    define("{}", "/api");
    // Escapes are judged by what they stand for: /a/%2E%2e/%2e./admin is /a/../../admin and climbs
    // out of /api. A line break in the path would end the request line and add a header. For a
    // POST, search must be a whole last segment of the path itself, so /search-all and a /search
    // in the fragment or query do not count.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"GET", "", "path '': connector code only reaches its own host"},
        {"GET", "@evil.example/x", "path '@evil.example/x': connector code only"},
        {"GET", "//evil.example/x", "path '//evil.example/x': connector code only"},
        {"GET", "/../admin", "invalid path"},
        {"GET", "/a/%2E%2e/%2e./admin", "invalid path"},
        {"GET", "/..%2fadmin", "invalid path"},
        {"GET", "/.. ", "invalid path"},
        {"GET", "/..\\admin", "invalid path"},
        {"GET", "/a HTTP/1.1\r\nX: y", "invalid path"},
        {"POST", "/contacts/./search", "invalid path"},
        {"POST", "/search-all", "POST /search-all: connector code can only READ, by GET, by a POST to"},
        {"POST", "/contacts#/search", "POST /contacts#/search: connector code can only READ"},
        {"POST", "/contacts?next=/search", "POST /contacts?next=/search: connector code can only READ"},
        {"PUT", "/search", "method: GET, or POST on a read path"},
    };
    for (const auto& [method, path, text] : cases)
        EXPECT_THAT(refusal(json_text({{"method", method}, {"path", path}})), StartsWith(text));
    // The refusals must happen before anything is sent, not after the provider has answered.
    EXPECT_TRUE(provider.requests().empty());
    // Dots matter only as a whole segment of the path: a..b and .well are ordinary names, and /../
    // inside the query is plain data.
    EXPECT_EQ(call(R"({"path":"/a..b/.well?to=/../x"})")["status"], 200);
}

TEST_F(ProviderCalls, ReadGraphqlByPostAndNeverChangeAnythingByIt) {
    define("{}");
    // The word mutation is harmless as an operation name, as a field, in a comment and inside a
    // string. The third document also puts braces into the comment and the string, which would
    // upset a scan that merely counts them. On /search the body's query is search text, not
    // GraphQL.
    const std::string_view reads[] = {
        R"({"path":"/graphql","body":{"query":"{ a }","variables":{"x":1},"operationName":null}})",
        R"({"path":"/admin/GraphQL.json","body":[{"query":"query mutation { mutation { a } mutation { b } }"}]})",
        R"({"path":"/graphql","body":{"query":"# } mutation {\n query A($s: S = {t: \"} mutation {\"}) { a } fragment F on A { b }"}})",
        R"({"path":"/search","body":{"query":"mutation of genes"}})",
    };
    for (const auto request : reads) {
        Json arguments = json(request);
        arguments["method"] = "POST";
        EXPECT_EQ(call(json_text(arguments))["status"], 200) << request;
    }
    ASSERT_EQ(provider.requests().size(), std::size(reads));

    const std::string mutation = "a GraphQL mutation: connector code can only READ; writing at",
                      unknown = "POST /graphql: connector code can only READ, and here by {query, variables";
    // A document with a mutation is refused even if operationName picks its query, and wherever
    // the text stands: in the body under any case of the key, in the address, in the query object
    // or in a later entry of a batch. What cannot be shown to be a read gets the other message,
    // such as a stored id, an empty list or a subscription.
    const std::pair<std::string_view, std::string> refused[] = {
        {R"({"path":"/query","body":{"query":"query A { a } # b\n mutation B($c: C) { d }"}})", mutation},
        {R"({"path":"/query","body":{"Query":"mutation A($s: S = \"}\") { a }"}})", mutation},
        {R"({"path":"/query?query=mutation%7Ba%7D"})", mutation},
        {R"({"path":"/search","query":{"query":"mutation{a}"}})", mutation},
        {R"({"path":"/graphql","body":[{"query":"{ a }"},{"query":"\"\"\"It's\"\"\" mutation { a }"}]})", mutation},
        {R"({"path":"/graphql","body":{"query":"query A { a } mutation B { b }","operationName":"A"}})", mutation},
        {R"({"path":"/graphql","body":{"query":"subscription { a }"}})", unknown},
        {R"({"path":"/graphql","body":{"query":"{ a }","id":"stored"}})", unknown},
        {R"({"path":"/graphql","body":{"id":"stored"}})", unknown},
        {R"({"path":"/graphql","body":[]})", unknown},
        {R"({"path":"/graphql"})", unknown},
        {R"({"path":"/graphql","query":{"doc_id":"7"},"body":{"query":"{ a }"}})", unknown},
        {R"({"path":"/jsonrpc","body":{"method":"read"}})",
         "POST /jsonrpc: connector code can only READ, by GET, by a"},
    };
    for (const auto& [request, text] : refused) {
        Json arguments = json(request);
        arguments["method"] = "POST";
        EXPECT_THAT(refusal(json_text(arguments)), StartsWith(text)) << request;
    }
    // To read on from each quote that closes nothing would take hours.
    std::string quotes = "\"";
    // Builds 1,000,001 characters: one opening quote, then 500,000 escaped ones that never close
    // it. Restarting at each quote would take about 2.5 * 10^11 steps.
    for (int i = 0; i < 500'000; ++i) quotes += R"(\")";
    EXPECT_THAT(refusal(json_text({{"method", "POST"}, {"path", "/graphql"}, {"body", {{"query", quotes}}}})),
                StartsWith(unknown));
    // The count is still that of the accepted reads, so none of the refused calls reached the
    // provider.
    EXPECT_EQ(provider.requests().size(), std::size(reads));
}

TEST_F(ProviderCalls, CarryEachKindOfStoredSecret) {
    // The secret contains + and /, which change under percent-encoding, so the query case below
    // can tell the encoded form from the plain one.
    const std::tuple<const char*, const char*, std::string> cases[] = {
        {R"({"kind":"bearer","secret":"key"})", "authorization", "Bearer k+y/secret"},
        {R"({"kind":"header","secret":"key"})", "x-api-key", "k+y/secret"},
        {R"({"kind":"header","secret":"key","header":"X-Shop","prefix":"Key "})", "x-shop", "Key k+y/secret"},
        {R"({"kind":"basic","user_secret":"user","password_secret":"key"})", "authorization",
         "Basic " + base64("ana:k+y/secret")},
    };
    // The provider tells the caller all that it was sent.
    provider.otherwise([](const KeptRequest& request) {
        Json echo = {{"query", request.query}};
        for (const auto& [name, value] : request.headers) echo[name] = value;
        return Reply::json(echo);
    });
    const auto define_with = [&](const char* auth) {
        // The x-shop client header collides with the header of the third case, where the provider
        // must receive the secret and not "mine".
        define(json_text({{"secrets", json(R"([{"name":"key"},{"name":"user"}])")},
                          {"auth", json(auth)},
                          {"client_headers", {{"x-shop", "mine"}}}}));
        set_secrets({{"key", "k+y/secret"}, {"user", "ana"}});
    };
    for (const auto& [auth, header, value] : cases) {
        define_with(auth);
        const auto told = json_text(call());
        EXPECT_EQ(provider.requests().back().header(header), value);
        // Looks for the last eight characters, "y/secret" in the plain cases, so a partly masked
        // value fails too. For basic auth they are the end of the base64 text, so that form has to
        // be masked as well.
        EXPECT_THAT(told, testing::AllOf(HasSubstr("***"), Not(HasSubstr(value.substr(value.size() - 8)))));
    }

    define_with(R"({"kind":"query","secret":"key"})");
    // The caller's own api_key=*** is replaced by the real secret, which moves behind page. The
    // value 2%2C3 passes through as written and is not encoded again.
    EXPECT_EQ(call(R"({"path":"/items?api_key=***&page=2%2C3"})")["json"]["query"], "page=2%2C3&api_key=***");
    EXPECT_EQ(provider.requests().back().query, "page=2%2C3&api_key=k%2By%2Fsecret");
    EXPECT_THAT(server.output(), Not(HasSubstr("y/secret")));
}

TEST_F(ProviderCalls, MaskWhatEscapesAndCutsWouldHide) {
    define(kBearerAuth);
    set_secrets({{"token", "top-secret"}});
    provider.queue({
        Reply::text(R"({"top\u002dsecret":["a top\u002dsecret"]})").header("content-type", "x/json; top-secret"),
        Reply::text(R"(["top\u002dsecret",")" + std::string(20'000, 'x') + "\"]"),
        Reply::text(std::string(19'995, 'x') + "top-secret and more"),
    });
    const Json escaped = call();
    EXPECT_EQ(escaped["json"], json(R"({"***":["a ***"]})"));
    EXPECT_EQ(escaped["content_type"], "x/json; ***");

    Json large = call();
    // The body exceeds the 20,000 characters that a text may have, so it is cut and not offered as
    // JSON. The raw text keeps its escapes, and the escaped secret must be masked there too.
    EXPECT_EQ(large["json"], nullptr);
    EXPECT_EQ(large["truncated"], true);
    EXPECT_THAT(large["text"].get<std::string>(), StartsWith(R"(["***","xx)"));
    // Masking has to come before the cut: 19,995 characters plus "*** a" make 20,000. Cutting
    // first would leave "top-s", which no longer matches the secret.
    EXPECT_EQ(call()["text"], std::string(19'995, 'x') + "*** a");
}

TEST_F(ProviderCalls, RetryWhatMayPassAndNothingElse) {
    define(kBearerAuth);
    set_secrets({{"token", "top-secret"}});
    // A reply that may pass is tried three times in all. A wait of 61 seconds is too long to sit
    // out, so the 429 is returned at once; the last number is 2^64 - 1, which must not wrap into a
    // short wait. The redirect leads back to this provider, so following it would show up as a
    // second request.
    const std::tuple<Reply, int, std::size_t> cases[] = {
        {Reply::status(503), 503, 3},
        {Reply::status(429).header("retry-after", "0"), 429, 3},
        {Reply::status(429).header("retry-after", "61"), 429, 1},
        {Reply::status(429).header("retry-after", "18446744073709551615"), 429, 1},
        {Reply::status(501), 501, 1},
        {Reply::status(401), 401, 1},
        {Reply::status(302).header("location", provider.url("/elsewhere")), 302, 1},
    };
    for (const auto& [reply, status, tries] : cases) {
        // Starts the count at zero for each case, as requests accumulate.
        provider.forget_requests();
        provider.otherwise(reply);
        EXPECT_EQ(call()["status"], status);
        EXPECT_EQ(provider.requests().size(), tries) << status;
    }

    provider.forget_requests();
    provider.queue({Reply::status(429).header("retry-after", "1"), Reply::text("done")});
    EXPECT_EQ(call()["text"], "done");
    const auto sent = provider.requests();
    // Measured at the provider, so the second try really waited for the second that the first
    // reply asked for.
    EXPECT_GE(sent.at(1).arrived - sent.at(0).arrived, std::chrono::seconds(1));
}

TEST_F(ProviderCalls, SurviveABrokenProvider) {
    define("{}");
    provider.otherwise(Reply::drop());
    EXPECT_THAT(refusal(), StartsWith("request failed: "));
    EXPECT_EQ(provider.requests().size(), 3U);
    // Here the status has already arrived when the connection breaks, which gives a different
    // refusal from a request that got no reply.
    provider.otherwise(Reply::stream({"[1,"}).then_drop());
    EXPECT_THAT(refusal(), StartsWith("response unreadable: "));

    // The literal is split because a hexadecimal escape takes in as many hex digits as follow, and
    // b is one.
    provider.otherwise(Reply::text("a\xff"
                                   "b")
                           .header("content-type", "application/json"));
    EXPECT_EQ(call()["text"], "aÿb");
    // Each bracket opens another level of nesting, so a parser that recurses without a limit would
    // exhaust the stack. The body is handed back as cut text instead.
    provider.otherwise(Reply::text(std::string(1'000'000, '[')));
    const Json answer = call();
    EXPECT_EQ(answer.at("text"), std::string(20'000, '['));
    EXPECT_EQ(answer.at("truncated"), true);
    // This body never ends, so only a limit checked while reading can finish the call.
    provider.otherwise(Reply::endless(std::string(65'536, '[')));
    EXPECT_THAT(refusal(), StartsWith("the answer is longer than 8,000,000 bytes"));
}

TEST_F(ProviderCalls, NeedAUsableConnection) {
    define(kBearerAuth);
    EXPECT_EQ(refusal(), "missing secrets for connector 'crm': token: an administrator sets them in the console");
    // The line break would turn the rest of the secret into a header of its own. The call fails
    // before sending, and the message must not quote the value.
    set_secrets({{"token", "secret\nX-Other: 1"}});
    EXPECT_THAT(refusal(), testing::AllOf(StartsWith("request failed: "), Not(HasSubstr("X-Other"))));
    define("{}");
    EXPECT_EQ(refusal(R"({"connection":"other"})"), "no connection 'other' on crm");
    EXPECT_TRUE(provider.requests().empty());
}

// Ana's agent asks for more than the service takes in a minute, and Bo asks once in a while.
TEST_F(ProviderCalls, OfOnePersonLeaveTurnsAndThreadsToAnother) {
    define(R"({"rate_limit":{"per_minute":300}})");
    const auto request =
        json_text({{"jsonrpc", "2.0"},
                   {"id", 1},
                   {"method", "tools/call"},
                   {"params", {{"name", "connector_call"}, {"arguments", {{"connector", "crm"}, {"path", "/ana"}}}}}});
    // Written out by hand because a raw socket can send a request and leave without reading the
    // answer. Content-Length has to be the exact size of the JSON.
    const auto message = fmt::format(
        "POST /mcp HTTP/1.1\r\nHost: localhost\r\nAuthorization: Bearer {}\r\nX-Tavro-Person: ana@example.com\r\n"
        "Content-Type: application/json\r\nContent-Length: {}\r\n\r\n{}",
        kServiceToken, request.size(), request);
    // The list keeps the 200 sockets open, and thus their calls pending, until clear() closes
    // them. A list also never moves its elements as it grows.
    std::list<RawSocket> greedy;
    for (int i = 0; i < 200; ++i) ASSERT_TRUE(greedy.emplace_back(server.port()).send(message));
    // Bo may start only once Ana's calls are under way, or the test would not show that he gets
    // past her queue.
    provider.wait_for_requests(3, "/ana");

    Agent bo(server, "bo@example.com");
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(bo.call("connector_call", {{"connector", "crm"}, {"path", "/bo"}})["status"], 200);
    EXPECT_LT(provider.requests("/ana").size(), 100U) << "most of hers came first";

    greedy.clear();
    const auto left = std::chrono::steady_clock::now();
    // At 300 a minute a slot lasts 0.2 seconds, so 200 calls book 40 seconds. An answer within 10
    // shows that calls whose callers left give their slots back.
    EXPECT_EQ(call(R"({"path":"/again"})")["status"], 200);
    EXPECT_LT(std::chrono::steady_clock::now() - left, std::chrono::seconds(10)) << "they held 40 seconds of slots";
}

TEST_F(ProviderCalls, DoNotHoldUpWritesOrAStop) {
    define("{}");
    provider.otherwise(Reply::silence());
    // The thread is joined when the test ends, before the fixture's members go. Its call must
    // return "cancelled" once the server stops, or the join would hang.
    std::jthread caller([&] { EXPECT_EQ(call(), "cancelled"); });
    // Saving before the provider has the request would not prove that a write gets through during
    // a pending call.
    provider.wait_for_requests(1);
    EXPECT_EQ(act(R"({"action":"save","label":"Second"})")["created"], true);
    const auto start = std::chrono::steady_clock::now();
    server.signal(SIGTERM);
    EXPECT_EQ(server.wait(), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(15));
}

}  // namespace
}  // namespace tavro::test
