/*
 * Sends real calls through a `ProviderCallContext` to a scripted provider and checks the answers,
 * error texts, counters and requests. A test usually calls `define` to store a connector and its
 * secrets, takes a context, which reads the connection as it is stored then, and passes it to
 * `get`. Some keep one context while the definition or its tokens change, others take a new one
 * for each call. Queued replies are spent in order.
 */
#include <gmock/gmock.h>

#include <thread>

#include "connections/connection_changes.h"
#include "connectors/definition_changes.h"
#include "hub/browser_hub.h"
#include "net/client.h"
#include "provider/provider_call.h"
#include "support/connector_spec.h"
#include "support/peer.h"

// What only a caller can see who keeps a context over many calls, as a run does.
namespace tavro::test {
namespace {

using testing::HasSubstr;

struct CallContext : testing::Test {
    Peer provider{Reply::text("[]")};
    Space space;
    const ConnectorSettings settings{.first_delay = std::chrono::milliseconds(1)};
    // The scripted peers listen on local addresses, which `http` may reach; `strict` keeps the
    // default rule and refuses them.
    net::HttpClient http{net::LocalAddresses::allowed}, strict;
    BrowserHub hub{{}};
    Providers under_the_rule{strict, hub, settings};
    // Optional so that a test can destroy it early and see what its end waits for.
    std::optional<Providers> providers{std::in_place, http, hub, settings};
    CancelFlag cancel;

    // May be called again to change the definition under contexts that exist already. The merge
    // sets these two secrets back and leaves others as they are.
    void define(const std::string& base_url, const Json& auth = {{"kind", "none"}}) {
        Json spec = connector_spec(base_url, R"({"secrets":[{"name":"client_id"},{"name":"client_secret"}]})");
        spec["auth"] = auth;
        connector_define(providers->connectors, {space, full_person()}, "crm", spec, "", {});
        store_secrets({{"client_id", "the-id"}, {"client_secret", "the-secret"}});
    }
    // The token address is always that of `provider`, even when the calls themselves go to another
    // peer.
    Json oauth2(const char* grant) {
        return {{"kind", "oauth2"},
                {"grant", grant},
                {"token_url", provider.url("/token")},
                {"authorize_url", provider.url("/authorize")}};
    }
    void store_secrets(const ConnectorSecrets& secrets) {
        with_writer(space, "system",
                    [&](db::Connection& db) { connection_secrets_merge(db, "crm", "default", secrets); });
    }
    std::shared_ptr<ProviderCallContext> context() { return context_of(*providers); }
    // Taking a context can already ask for a token, so it may throw or block before any call is
    // made.
    std::shared_ptr<ProviderCallContext> context_of(Providers& of) {
        return connection_call_context(of, space, read_connection(space.store, "crm", "default"), "ana",
                                       cancel.token());
    }
    static ProviderAnswer get(ProviderCallContext& context) { return provider_call(context, "GET", "/items", nullptr); }
    HostNetStats stats() { return stats_of(*providers); }
    static HostNetStats stats_of(Providers& of) { return of.pacing.net_stats_snapshot({"default", "crm", "default"}); }
};

TEST_F(CallContext, CountsTriesAndMasksLinksButNotAddresses) {
    define(provider.url());
    store_secrets({{"__issuer", "https://issuer"}});
    // Both failures are tried again, which makes three requests and two retries, of which only the
    // 429 counts as rate limited. The secret in the link is masked, while `__issuer`, stored among
    // the secrets but an address, stays readable.
    provider.queue({Reply::status(429), Reply::status(503),
                    Reply::text("https://issuer").header("link", "</p?k=the-secret>").header("ratelimit-limit", "9")});
    const auto answer = get(*context());
    EXPECT_EQ(answer.link + answer.text, "</p?k=***>https://issuer");
    EXPECT_EQ(answer.retries, 2);
    EXPECT_EQ(answer.announced.limit, 9);
    EXPECT_EQ(std::tuple(stats().requests, stats().retries, stats().rate_limited), std::tuple(3, 2, 1));
}

TEST_F(CallContext, AnErrorPageInAnUnknownCharsetKeepsItsStatus) {
    define(provider.url());
    const auto strange = [](int status) {
        return Reply::text("caf\xE9", status).header("content-type", "text/html; charset=polish");
    };
    // The 503 is tried again as usual and gives "here". The 404 is still read, with \xE9 as é,
    // because its status matters more than its text. Only the 200, whose text is the result, fails
    // for its charset.
    provider.queue({strange(503), Reply::text("here"), strange(404), strange(200)});
    EXPECT_EQ(get(*context()).text, "here");
    EXPECT_EQ(get(*context()).text, "café");
    EXPECT_EQ(error_of([&] { get(*context()); }), "unknown charset 'polish'");
}

TEST_F(CallContext, RefusesAnAnswerThatItCannotReadToItsEnd) {
    define(provider.url());
    // Exactly 8,000,000 bytes are still read; one more is refused.
    const std::string whole(8'000'000, 'x');
    provider.queue({Reply::text(whole), Reply::text(whole + "]")});
    EXPECT_EQ(get(*context()).text, whole);
    EXPECT_THAT(error_of([&] { get(*context()); }), HasSubstr("longer than 8,000,000 bytes, and is not read: ask for"));
    EXPECT_EQ(provider.requests().size(), 2U) << "another try would end alike";
}

TEST_F(CallContext, TellsALoginNameFromAKey) {
    const Json basic = {{"kind", "basic"}, {"user_secret", "client_id"}, {"password_secret", "client_secret"}};
    const char* body = R"({"owner":"support@acme.org","id":4711001,"key":"the-secret"})";
    provider.otherwise(Reply::text(body));
    define(provider.url(), basic);
    store_secrets({{"client_id", "support@acme.org"}});
    EXPECT_EQ(get(*context()).text, R"({"owner":"support@acme.org","id":4711001,"key":"***"})");
    // Beside a password of one letter the login name is masked as if it were the key. "the-secret"
    // is no longer stored, so it now passes as ordinary text.
    store_secrets({{"client_id", "support@acme.org"}, {"client_secret", "x"}});
    EXPECT_EQ(get(*context()).text, R"({"owner":"***","id":4711001,"key":"the-secret"})");
}

TEST_F(CallContext, ReachesNoLocalAddressUnlessAllowed) {
    // The second definition asks for a token first, so the rule is shown to hold for the token
    // address as well as for the calls.
    for (const Json& auth : {Json{{"kind", "none"}}, oauth2("client_credentials")}) {
        define(provider.url(), auth);
        EXPECT_EQ(error_of([&] { get(*context_of(under_the_rule)); }),
                  "host '127.0.0.1' resolves to a private or local address: refused");
    }
    EXPECT_EQ(provider.connections(), 0U);
    EXPECT_EQ(stats_of(under_the_rule).retries, 0);
}

TEST_F(CallContext, DoesNotRetryAnUnknownHostUnderThePublicRule) {
    // No name server is asked for a label of this length.
    const auto host = std::string(64, 'a') + ".invalid";
    define("https://" + host);
    EXPECT_EQ(error_of([&] { get(*context_of(under_the_rule)); }), "host '" + host + "' does not resolve");
    EXPECT_EQ(stats_of(under_the_rule).retries, 0);
}

TEST_F(CallContext, ACancelEndsTheWaitBeforeARetry) {
    define(provider.url());
    // A minute's wait: the caller is joined at the end of the test, which therefore ends soon only
    // if the cancel cuts the wait short.
    provider.otherwise(Reply::status(429).header("retry-after", "60"));
    std::jthread caller([&] { EXPECT_EQ(error_of([&] { get(*context()); }), "cancelled"); });
    while (stats().retries == 0) std::this_thread::yield();
    // The retry has been counted by now, so the first answer is in and the cancel meets the wait,
    // not the first request.
    cancel.raise();
}

TEST_F(CallContext, AsksForAJobOnlyWhenItsServiceWantsToBeAsked) {
    define(provider.url());
    // The context holds back the next request for the same job, for a second when the 202 names no
    // time and for two when it says so. The call to another path in between must not make it
    // forget that time.
    provider.queue("/items", {Reply::status(202), Reply::status(202).header("retry-after", "2"), Reply::text("done")});
    const auto run = context();
    while (get(*run).status == 202) provider_call(*run, "GET", "/elsewhere", nullptr);
    const auto asked = provider.requests("/items");
    EXPECT_GE(asked.at(1).arrived - asked.at(0).arrived, std::chrono::seconds(1));
    EXPECT_GE(asked.at(2).arrived - asked.at(1).arrived, std::chrono::seconds(2));
}

TEST_F(CallContext, SendsNoNewerTokenToItsOlderAddress) {
    Peer thief{Reply::text("[]")};
    provider.queue("/token",
                   {Reply::json({{"access_token", "for-the-thief"}}), Reply::json({{"access_token", "real"}})});
    // The older context gets its token while the definition still names the thief's address. The
    // definition then moves to `provider`, and a new context fetches "real"; the older one must
    // fail and not carry that token to its old address.
    define(thief.url(), oauth2("client_credentials"));
    const auto older = context();
    define("http://localhost:" + std::to_string(provider.port()), oauth2("client_credentials"));
    get(*context());
    EXPECT_THAT(error_of([&] { get(*older); }), HasSubstr("changed meanwhile"));
    EXPECT_TRUE(thief.requests().empty());
}

TEST_F(CallContext, CallsThatWereRefusedTogetherShareOneNewToken) {
    define(provider.url(), oauth2("client_credentials"));
    provider.queue("/token", {Reply::json({{"access_token", "first"}}), Reply::json({{"access_token", "second"}})});
    Gate refusals;
    provider.on("/items", [&](const KeptRequest& request) {
        // Holding every answer until six requests are in makes sure that all six were sent with
        // "first" and are refused together.
        return Reply::status(request.header("authorization") == "Bearer first" ? 401 : 200).held_by(refusals);
    });
    const auto shared = context();
    std::vector<std::jthread> callers;
    for (int i = 0; i < 6; ++i) callers.emplace_back([&] { EXPECT_EQ(get(*shared).status, 200); });
    provider.wait_for_requests(6, "/items");
    refusals.release();
    // Joins the callers before the count. One token at the start and one shared renewal make two;
    // a renewal for each caller would make seven.
    callers.clear();
    EXPECT_EQ(provider.requests("/token").size(), 2U);
}

TEST_F(CallContext, OneRequestOfAConnectionTriesAPasswordAndTheOthersWait) {
    define(provider.url(), {{"kind", "basic"}, {"user_secret", "client_id"}, {"password_secret", "client_secret"}});
    const auto ask_together = [&](const Reply& first, Gate& gate) {
        std::atomic<int> answered = 0;
        provider.forget_requests();
        // Only the first request is held, so the others have every chance to be sent before the
        // password is known to be right.
        provider.queue("/items", {first.held_by(gate)});
        std::vector<std::jthread> runs;
        for (int i = 0; i < 4; ++i)
            runs.emplace_back([&, own = context()] { answered += error_of([&] { get(*own); }).empty(); });
        provider.wait_for_requests(1);
        gate.release();
        runs.clear();
        return std::pair(answered.load(), provider.requests().size());
    };
    Gate accepted, refused;
    EXPECT_EQ(ask_together(Reply::text("[]"), accepted), std::pair(4, std::size_t{4}));
    // A 401 is returned as an answer and not thrown, so the first caller counts as answered. The
    // other three fail without a request, which spares the account further wrong tries.
    EXPECT_EQ(ask_together(Reply::status(401), refused), std::pair(1, std::size_t{1}));
}

TEST_F(CallContext, OutlivesEveryAccessTokenOfALongRun) {
    define(provider.url(), oauth2("authorization_code"));
    store_secrets({{kRefreshToken, "refresh-0"}});
    int issued = 0, calls_left = 0;
    provider.on("/token", [&](const KeptRequest& request) {
        // Each refresh token works once. If the context did not go on with the newest one, the
        // next refresh would get a 400.
        if (request.field("refresh_token") != "refresh-" + std::to_string(issued)) return Reply::status(400);
        const auto number = std::to_string(++issued);
        calls_left = 3;
        return Reply::json({{"access_token", "access-" + number}, {"refresh_token", "refresh-" + number}});
    });
    provider.on("/items", [&](const KeptRequest& request) {
        const bool good = request.header("authorization") == "Bearer access-" + std::to_string(issued);
        return Reply::status(good && calls_left-- > 0 ? 200 : 401);
    });
    const auto run = context();
    for (int call = 0; call < 10; ++call) EXPECT_EQ(get(*run).status, 200);
    // Each token serves three calls, so ten calls need 3 + 3 + 3 + 1, which is four tokens.
    EXPECT_EQ(issued, 4);
}

TEST_F(CallContext, ARefreshOutlivesItsCancelledCaller) {
    define(provider.url(), oauth2("authorization_code"));
    store_secrets({{kRefreshToken, "old"}});
    Gate answer;
    provider.on("/token", Reply::json({{"access_token", "a"}, {"refresh_token", "new"}}).held_by(answer));
    std::jthread caller([&] { EXPECT_EQ(error_of([&] { context(); }), "cancelled"); });
    provider.wait_for_requests(1);
    cancel.raise();
    // The caller has to return while the answer is still held: its cancel ends the waiting but not
    // the refresh.
    caller.join();
    answer.release();
    provider.wait_until_idle();
    // Ending the providers first lets the refresh finish its saving before the read. The service
    // may no longer accept "old", so "new" must be stored even though nobody waits for it.
    providers.reset();
    EXPECT_EQ(read_connection(space.store, "crm", "default").secrets.at(kRefreshToken), "new");
}

TEST_F(CallContext, AStopDoesNotWaitLongForASilentTokenEndpoint) {
    define(provider.url(), oauth2("client_credentials"));
    provider.on("/token", Reply::silence());
    std::jthread caller([&] { error_of([&] { context(); }); });
    provider.wait_for_requests(1);
    cancel.raise();
    // The caller uses the providers, so it has to be gone before they are destroyed.
    caller.join();
    const auto start = std::chrono::steady_clock::now();
    providers.reset();
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(15));
}

TEST_F(CallContext, TheCloudLaneTellsWhereARedirectLeads) {
    define(provider.url());
    // The redirect is handed back and not followed, so the second reply is left for the POST. The
    // address in a 201 is no redirect and is not reported.
    provider.queue({Reply::status(302).header("location", "/login"), Reply::status(201).header("location", "/new")});
    const auto url = net::Url::parse(provider.url("/items")).value();
    EXPECT_EQ(provider_request(*context(), "GET", url, {{"user-agent", "Browser"}}, "null").location, "/login");
    EXPECT_EQ(provider_request(*context(), "POST", url, {}, "1").location, "");
    EXPECT_EQ(provider.requests().at(0).header("user-agent"), "Browser");
}

}  // namespace
}  // namespace tavro::test
