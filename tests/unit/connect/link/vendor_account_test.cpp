/*
 * Follows a sign-in from the browser into a file that only its key opens, and on through token
 * refreshes, against a scripted service and real temporary folders. `file` and `account` share one
 * folder and key, so what a test stores counts from the account's next call. `VendorSignIn`
 * scripts a whole successful round of registering, authorizing, exchanging the code and asking for
 * the profile, and its tests replace single steps of it. The last test speaks to the browser's
 * return address over raw sockets.
 */
#include "link/vendor_account.h"

#include <gmock/gmock.h>

#include <future>

#include "base/time.h"
#include "link/browser_return.h"
#include "link/vault_unlock.h"
#include "support/eventually.h"
#include "support/full_disk.h"
#include "support/peer.h"
#include "support/programs.h"
#include "support/raw_socket.h"
#include "support/space.h"

namespace tavro::test {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using testing::ThrowsMessage;

class VendorAccountTest : public testing::Test {
  protected:
    // Replaces the whole content, so members stored earlier are gone unless they are given again.
    void store(const Json& members) {
        file.change([&](Json& stored) { stored = members; });
    }
    // `seconds_left` decides whether the next call uses "a1" or refreshes it first: 600 is plenty,
    // 59 is not. `client_base` names the service to which the client id belongs.
    void store_sign_in(double seconds_left) {
        store({{"client_id", "c"},
               {"client_base", service.url()},
               {"refresh", "r1"},
               {"access", "a1"},
               {"access_exp", unix_seconds() + seconds_left},
               {"email", "ann@x.example"}});
    }
    VendorAccount account_with(const std::string& open_command) {
        return {{http, service.url(), 30s}, {open_command}, folder.path(), kMasterKey};
    }
    // This is all that a logout or a refused refresh leaves in the file: the app's registration,
    // without tokens or email.
    Json registration() const { return {{"client_id", "c"}, {"client_base", service.url()}}; }
    // Asks on another thread, so that the test can act while the service holds back its reply.
    std::future<std::string> ask_for_token() {
        return std::async(std::launch::async, [&] { return account.access_token(); });
    }

    const Reply renewed = Reply::json({{"access_token", "a2"}, {"refresh_token", "r2"}});
    Peer service;
    TempFolder folder;
    const std::filesystem::path path = folder.path() / "gateway-core.json";
    net::HttpClient http;
    LinkFile file{folder.path(), kMasterKey};
    TempFolder browser_folder;
    // Stands last because its initializer uses the service, the client and both folders.
    VendorAccount account = account_with(browser_in(browser_folder.path()));
};

TEST_F(VendorAccountTest, IsSignedOutByAFileThatIsCutAlteredOrAnotherKeys) {
    store_sign_in(1000);
    ASSERT_EQ(account.signed_in_as(), Json("ann@x.example"));
    EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0600));
    // Another key gives an empty object and no error, the same as having no sign-in.
    EXPECT_EQ(LinkFile(folder.path(), std::string(64, '7')).read(), Json::object());

    const auto whole = read_file(path);
    EXPECT_THAT(whole, Not(HasSubstr("ann@")));
    auto altered = whole;
    // A single flipped bit must spoil the whole file and not yield slightly different data.
    altered[20] ^= 1;
    for (const auto& damaged : {whole.substr(0, 12), whole.substr(0, 20), whole.substr(1), altered}) {
        write_file(path, damaged);
        EXPECT_FALSE(account.signed_in_as());
        EXPECT_EQ(account.access_token(), "");
    }
    // An unreadable file holds no refresh token to spend, so the service is never asked.
    EXPECT_EQ(service.connections(), 0);
}

TEST_F(VendorAccountTest, RefreshesATokenInItsLastMinuteAndSignsOutOnlyWhenRefused) {
    store_sign_in(600);
    EXPECT_EQ(account.access_token(), "a1");
    // Each row gives the reply, the token that the caller gets and the refresh token that is left.
    // An answer without a new refresh token keeps "r1", and odd lifetimes do no harm. Errors of
    // the service or the network keep the sign-in for a later try; only 400 and 401 end it.
    const struct {
        Reply reply;
        std::string token;
        Json refresh;
    } cases[] = {
        {renewed, "a2", "r2"},
        {Reply::json({{"access_token", "a2"}, {"expires_in", -5}}), "a2", "r1"},
        {Reply::json({{"access_token", "a2"}, {"expires_in", 1.7e308}}), "a2", "r1"},
        {Reply::json({{"access_token", "a2"}}, 500), "", "r1"},
        {Reply::text("<html>"), "", "r1"},
        {Reply::drop(), "", "r1"},
        {Reply::status(400), "", nullptr},
        {Reply::status(401), "", nullptr},
    };
    for (const auto& [reply, token, refresh] : cases) {
        // With 600 seconds left, `access` hands out its stop token without a refresh. Storing 59
        // afterwards puts the same sign-in into its last minute.
        store_sign_in(600);
        const auto signed_in = account.access().value().signed_in;
        store_sign_in(59);
        service.on("/oauth/token", reply);
        EXPECT_EQ(account.access_token(), token);
        EXPECT_EQ(signed_in.stop_requested(), refresh.is_null());
        // A missing member reads as null, which is what the rows with `nullptr` compare with.
        EXPECT_EQ(file.read()["refresh"], refresh);
        EXPECT_EQ(file.read()["client_id"], "c");
    }
    EXPECT_EQ(file.read(), registration());
    // One request for each row means that a failed refresh is not repeated within the call.
    ASSERT_EQ(service.requests().size(), std::size(cases));
    EXPECT_EQ(service.requests()[0].body, "grant_type=refresh_token&refresh_token=r1");
}

// Our clock stood ahead when the token came.
TEST_F(VendorAccountTest, ReplacesARefusedTokenOnceWhateverItsStoredTimeSays) {
    // The stored time lies a year ahead, so only the refusal by the service can bring about a
    // refresh.
    store_sign_in(365 * 24 * 3600);
    service.on("/oauth/token", renewed);
    service.on("/me", [](const KeptRequest& request) {
        return Reply::status(request.header("authorization") == "Bearer a2" ? 200 : 401);
    });
    ServiceRequest request{.path = "/me"};
    EXPECT_EQ(account.send(request).value().status, 200);
    // `send` leaves the token that it used last in the request.
    EXPECT_EQ(request.token, "a2");
    EXPECT_EQ(account.access_token(), "a2");

    service.forget_requests();
    service.on("/me", Reply::status(401));
    EXPECT_EQ(account.send(request).value().status, 401);
    EXPECT_EQ(service.requests().size(), 3U) << "a request, a refresh and the request again";
}

TEST_F(VendorAccountTest, SpendsARefreshTokenOnceHoweverManyAsk) {
    store_sign_in(0);
    Gate gate;
    service.queue({renewed.held_by(gate)});
    // A second refresh would be refused and would end the sign-in, so spending "r1" twice could
    // not go unnoticed.
    service.otherwise(Reply::status(400));
    std::vector<std::future<std::string>> callers(8);
    for (auto& caller : callers) caller = ask_for_token();
    service.wait_for_requests(1);
    // Must answer while the refresh is held: the gate opens only afterwards, so waiting for the
    // refresh here would never end.
    EXPECT_TRUE(account.signed_in_as());
    gate.release();
    for (auto& caller : callers) EXPECT_EQ(caller.get(), "a2");
    EXPECT_EQ(service.requests().size(), 1);
}

TEST_F(VendorAccountTest, LetsNoLateRefreshUndoALogoutOrANewSignIn) {
    const Json new_sign_in = {{"refresh", "r9"}, {"access", "a9"}, {"access_exp", 1e12}};
    // In the first case a logout comes in between, and the late success must not store "a2". In
    // the second a new sign-in does, and the late 400 must not delete it; the caller then gets the
    // new "a9".
    const std::tuple<Reply, Json, std::string> cases[] = {{renewed, registration(), ""},
                                                          {Reply::status(400), new_sign_in, "a9"}};
    for (const auto& [late_reply, meanwhile, token] : cases) {
        store_sign_in(0);
        Gate gate;
        service.forget_requests();
        service.queue({late_reply.held_by(gate)});
        auto caller = ask_for_token();
        service.wait_for_requests(1);
        // Changes the file while the reply is held, so the refresh must compare with what is
        // stored now before it writes.
        store(meanwhile);
        gate.release();
        EXPECT_EQ(caller.get(), token);
        EXPECT_EQ(file.read(), meanwhile);
    }
}

TEST_F(VendorAccountTest, LogsOutWithoutTheServiceAndOnAFullDisk) {
    service.stop();
    store_sign_in(1000);
    account.log_out();
    EXPECT_EQ(file.read(), registration());

    store_sign_in(1000);
    {
        const FullDisk full(1);
        account.log_out();
    }
    // When the smaller file cannot be written, the whole file goes, registration included, so no
    // token stays on the disk.
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

class VendorSignIn : public VendorAccountTest {
  protected:
    VendorSignIn() { script_success(); }

    // Called again between cases to put back the step that the previous case replaced.
    void script_success() {
        service.on("/register", Reply::json({{"client_id", "c"}}));
        service.on("/oauth/authorize", [](const KeptRequest& asked) { return send_back(asked, "code=k"); });
        service.on("/oauth/token", renewed);
        service.on("/me", Reply::json({{"email", "ann@x.example"}}));
    }
    // Of two values of one name the later counts, so the fields may replace the state.
    static Reply send_back(const KeptRequest& asked, const std::string& fields) {
        return Reply::status(302).header(
            "location", asked.parameter("redirect_uri") + "?state=" + asked.parameter("state") + "&" + fields);
    }
    void sign_in() {
        account.sign_in(30s, {}, [](const std::string&) {});
    }
    // The browser program saves the page in its own time, so this waits for it. Removing the page
    // keeps the next call from reading an old one.
    std::string shown_page() {
        EXPECT_TRUE(eventually([&] { return std::filesystem::exists(page); }));
        auto html = read_file(page);
        std::filesystem::remove(page);
        return html;
    }

    const std::filesystem::path page = browser_folder.path() / "page";
};

TEST_F(VendorSignIn, RegistersOnceForEachServiceAndProvesItsChallenge) {
    // A client id that another service gave out must not be reused here.
    store({{"client_id", "old"}, {"client_base", "https://elsewhere.example"}});
    for (int round = 0; round < 2; ++round) {
        sign_in();
        EXPECT_THAT(shown_page(), HasSubstr("<h1>You're signed in</h1>"));
        EXPECT_EQ(account.signed_in_as(), Json("ann@x.example"));
        const auto earlier = account.access().value().signed_in;
        sign_in();
        EXPECT_TRUE(earlier.stop_requested());
        account.log_out();
        EXPECT_FALSE(account.access());
    }
    // Four sign-ins with two logouts need one registration, because a logout keeps it.
    EXPECT_EQ(service.requests("/register").size(), 1);
    // Both are the second of their kind and so belong to the same sign-in, whose verifier must
    // yield the challenge sent earlier.
    const auto asked = service.requests("/oauth/authorize").at(1), exchange = service.requests("/oauth/token").at(1);
    EXPECT_THAT(asked.query, StartsWith("response_type=code&client_id=c&redirect_uri="));
    EXPECT_EQ(pkce_challenge(exchange.field("code_verifier")), asked.parameter("code_challenge"));
    EXPECT_EQ(exchange.field("redirect_uri"), asked.parameter("redirect_uri"));
}

TEST_F(VendorSignIn, KeepsTheWorkspacesOfTheAccountThatIsSignedIn) {
    const Json list = Json::array({"sales"}), others = Json::array({"elsewhere"});
    const auto end_sign_in = {std::function([&] { account.log_out(); }), std::function([&] { sign_in(); })};
    for (const auto& end : end_sign_in) {
        store_sign_in(1000);
        account.keep_workspaces("a1", list);
        // The token tells whose list this is. One fetched with "a0" is dropped, and after the
        // sign-in has ended so is one fetched with "a1", even if it arrives late.
        account.keep_workspaces("a0", others);
        EXPECT_EQ(account.kept_workspaces(), list);
        end();
        account.keep_workspaces("a1", list);
        EXPECT_EQ(account.kept_workspaces(), nullptr);
    }
}

TEST_F(VendorSignIn, ShowsTheBrowserEveryFailureAndStoresNoToken) {
    const std::string not_allowed = "sign-in refused: this account is not allowed",
                      refused = "the Tavro service refused the sign-in";
    const auto always = [](Reply reply) { return [reply](const KeptRequest&) { return reply; }; };
    // Each case replaces one step of the success. Tokens in a reply with status 400 do not count,
    // and neither does an access token without a refresh token.
    const std::tuple<std::string, Peer::Script, std::string> cases[] = {
        {"/oauth/authorize", [](auto& asked) { return send_back(asked, "error=access_denied"); }, not_allowed},
        {"/oauth/token", always(Reply::json({{"access_token", "a"}, {"refresh_token", "r"}}, 400)), refused},
        {"/oauth/token", always(Reply::json({{"access_token", "a"}})), refused},
        {"/oauth/token", always(Reply::drop()), kServiceUnreachable},
        {"/me", always(Reply::drop()), kServiceUnreachable},
    };
    for (const auto& [route, script, error] : cases) {
        script_success();
        service.on(route, script);
        EXPECT_THAT([&] { sign_in(); }, ThrowsMessage<Error>(error));
        EXPECT_THAT(shown_page(), HasSubstr("<h1>Sign-in refused</h1>"));
        EXPECT_FALSE(account.signed_in_as());
    }
    // The service may have refused only a registration that it has lost.
    EXPECT_EQ(service.requests("/register").size(), std::size(cases));
}

TEST_F(VendorSignIn, FailsWhenItCannotRegisterOrSaveOrNobodyComesBack) {
    service.queue("/register", {Reply::text("<html>")});
    EXPECT_THAT([&] { sign_in(); }, ThrowsMessage<Error>("the Tavro service refused to register this app"));

    // The folder vanishes during the last request, when the tokens have already come, so it is the
    // saving that fails.
    service.on("/me", [&](const KeptRequest&) {
        std::filesystem::remove_all(folder.path());
        return Reply::status(200);
    });
    EXPECT_THAT([&] { sign_in(); }, ThrowsMessage<Error>(StartsWith("the sign-in could not be saved: ")));
    EXPECT_THAT(shown_page(), HasSubstr("<h1>Sign-in refused</h1>"));

    std::filesystem::create_directory(folder.path());
    // A program that does not exist cannot open a browser, so the address goes to `keep` instead
    // and the short wait runs out.
    const std::string nothing = "/no/such/program";
    std::vector<std::string> left;
    const auto keep = [&](const std::string& address) { left.push_back(address); };
    EXPECT_THAT([&] { account_with(nothing).sign_in(10ms, {}, keep); },
                ThrowsMessage<Error>("sign-in not completed after 3 minutes"));
    const auto unlock = vault_unlock(service.url(), {nothing}, "main", keep, 10ms);
    EXPECT_THAT(left, ElementsAre(StartsWith(service.url() + "/oauth/authorize?"),
                                  StartsWith(service.url() + "/vault/unlock?")));
    EXPECT_EQ(unlock.status, 3);
    EXPECT_EQ(unlock.text, "the sign-in was not finished in time");
}

TEST(BrowserReturn, WaitsThroughSpareAndBrokenConnectionsForACallbackThatComesInPieces) {
    BrowserReturn browser({.title = "no"});
    const int port = net::Url::parse(browser.redirect_uri())->port();
    // All six are open at once, and none may hold up another: `spare` never sends a byte, and
    // `callback` stops in the middle of the word "state".
    RawSocket spare(port), callback(port), icon(port), broken(port), too_long(port), intruder(port);
    callback.send("GET /callback?code=k&sta");
    icon.send("GET /favicon.ico HTTP/1.1\r\nHost: x\r\n\r\n");
    // Answered before `wait` is called, so connections are served from construction on.
    EXPECT_THAT(icon.receive_head(), StartsWith("HTTP/1.1 404"));
    broken.send("\x16\x03\x01 no HTTP\r\n\r\n");
    broken.receive_all();
    too_long.send("GET /callback?code=" + std::string(9000, 'x') + " HTTP/1.1\r\n\r\n");
    too_long.receive_all();

    const std::string ending = " HTTP/1.1\r\nHost: x\r\nConnection: close\r\n\r\n";
    // A wrong state gets the failure page given at construction, and its code must not end the
    // wait.
    intruder.send("GET /callback?code=other&state=guessed" + ending);
    EXPECT_THAT(intruder.receive_all(), HasSubstr("<h1>no</h1>"));
    callback.send("te=" + browser.state() + ending);
    EXPECT_EQ(browser.wait(30s).value().code, "k");
    // The matching callback is kept open until now, because its page depends on how the sign-in
    // went on after the code came.
    browser.show({.title = "yes"});
    EXPECT_THAT(callback.receive_all(), HasSubstr("<h1>yes</h1>"));
}

}  // namespace
}  // namespace tavro::test
