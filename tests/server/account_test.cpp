/*
 * Checks how a server process links to the Tavro service: signing in and out, keeping shares,
 * calling the service for the local window and staying on the relay, together with the
 * vault-unlock command. Some tests run against a StandInProcess; those on ScriptedAccount, and the
 * unlock test, use a Peer whose answers are set route by route. A scripted account is signed in by
 * writing tokens into the link file before the server starts. post() and vault_unlock() join a
 * result into one string, so a single comparison covers status and text.
 */
#include <gmock/gmock.h>
#include <signal.h>

#include "base/text.h"
#include "link/link_file.h"
#include "support/eventually.h"
#include "support/peer.h"
#include "support/programs.h"
#include "support/stand_in.h"

namespace tavro::test {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// Forty-three characters are read back as a whole share. The last test adds one more, which makes
// vault-unlock call the share unreadable, so the length matters here.
const std::string kShare(43, 'k');

// The status, a blank and the body.
std::string post(ServerProcess& server, const std::string& path, const Json& body = Json::object()) {
    const auto answer = server.send("POST", path, kServiceToken, json_text(body));
    return std::to_string(answer.status) + " " + answer.body;
}

// The exit status, standard output and standard error of the command, apart by bars.
std::string vault_unlock(Environment environment, const std::string& slug) {
    const TempFolder folder;
    environment["PATH"] = "/usr/bin:/bin";
    Child command({.arguments = {built_file("tavro-core"), "vault-unlock", slug},
                   .environment = environment,
                   .pipe_output = true,
                   .log = folder.path() / "errors"});
    // The output is taken before the wait, since a child stuck on a full pipe would never exit.
    // Its errors go to a file, which keeps them apart: a success reads "0|share\n|" and a refusal
    // "2||reason\n".
    const auto output = command.exchange("");
    const auto status = command.wait();
    return std::to_string(status) + "|" + output + "|" + read_file(folder.path() / "errors");
}

TEST(Account, SignsInKeepsAShareUnlocksWithItAndSignsOut) {
    StandInProcess vendor;
    ServerProcess server(vendor.server_environment({{"TAVRO_GATEWAY_AUTH", vendor.url("//")}}));
    ASSERT_TRUE(server.healthy());
    const auto signed_out =
        R"({"signed_in":false,"email":"","pending":false,"error":"","relay":"stopped","service":")" + vendor.url() +
        "\"}";
    EXPECT_EQ(json_text(link_status(server)), signed_out);
    EXPECT_EQ(post(server, "/local/vault", {{"slug", "main"}}), R"(401 {"error":"not signed in"})");

    sign_in(server);
    EXPECT_EQ(link_status(server)["email"], kStandInAccount);
    // The name tries letters that the slug does not keep: ü becomes u, ß becomes ss, ö becomes o,
    // and the blanks with the & between them shrink to one dash. The name itself must come back
    // unchanged in the list and in the console.
    const std::string name = "Büro Größe & Söhne";
    EXPECT_THAT(post(server, "/local/api", {{"method", "POST"}, {"path", "/workspaces"}, {"body", {{"name", name}}}}),
                StartsWith(R"(200 {"slug":"buro-grosse-sohne")"));
    post(server, "/local/spaces", {{"slug", "buro-grosse-sohne"}});
    EXPECT_THAT(post(server, "/local/api", {{"path", "/workspaces"}}), HasSubstr(name));
    post(server, "/local/spaces/shown", {{"workspace", "buro-grosse-sohne"}});
    EXPECT_THAT(post(server, "/local/vault", {{"op", "put"}, {"slug", "main"}, {"share", kShare}}), StartsWith("200"));
    // The op is matched by its exact case. "PUT" is therefore no put, which would be refused for
    // lack of a share, but falls to the question whether a share exists.
    EXPECT_EQ(post(server, "/local/vault", {{"op", "PUT"}, {"slug", "main"}}), R"(200 {"exists":true})");

    // The browser prints the page that it gets, which must not reach the command's output.
    EXPECT_EQ(vault_unlock(vendor.server_environment(), "main"), "0|" + kShare + "\n|");
    post(server, "/local/vault", {{"op", "delete"}, {"slug", "main"}});
    EXPECT_EQ(vault_unlock(vendor.server_environment(), "main"),
              "2||this account does not hold the key to this data\n");

    // The token is read before the logout, which takes the link file away. Sent straight to the
    // service afterwards, it must get 401, so a logout has to end the token there as well as
    // forget it here.
    const std::string token = LinkFile(server.folder(), kMasterKey).read()["access"];
    EXPECT_EQ(post(server, "/local/logout"), R"(200 {"ok":true})");
    EXPECT_EQ(json_text(link_status(server)), signed_out);
    EXPECT_THAT(server.send("GET", "/admin/workspaces", kAdminToken).body,
                HasSubstr(R"("choices":[{"workspace":"w_buro_grosse_sohne","called":")" + name +
                          R"("},{"workspace":"default","called":"default"}])"))
        << "the console offers what the window shows, by the name that a person gave";
    EXPECT_EQ(vendor.send("GET", "/me", token).status, 401);
    EXPECT_THAT(server.output(), Not(testing::AnyOf(HasSubstr(token), HasSubstr(kShare))));
}

TEST(Account, ReconnectsAtStartAndGivesWayToAnotherServer) {
    StandInProcess vendor;
    const TempFolder data;
    const auto environment = vendor.server_environment({{"TAVRO_DATA_DIR", data.path()}});
    {
        ServerProcess first(environment);
        ASSERT_TRUE(first.healthy());
        sign_in(first);
        // The first server has to be gone before another opens the same data folder. The test
        // never signs the restarted one in, so reaching "connected" shows that it took the link
        // from that folder.
        first.signal(SIGTERM);
        EXPECT_EQ(first.wait(), 0);
    }
    ServerProcess restarted(environment), other(vendor.server_environment());
    ASSERT_TRUE(restarted.healthy() && other.healthy());
    ASSERT_TRUE(eventually([&] { return link_status(restarted)["relay"] == "connected"; }));
    sign_in(other);
    EXPECT_TRUE(eventually([&] { return link_status(restarted)["relay"] == "replaced"; }));
}

TEST(Account, KeepsKeyAndTokensFromTheBrowserAndStopsDuringASignIn) {
    StandInProcess vendor;
    const TempFolder folder;
    const auto browser = folder.path() / "browser", seen = folder.path() / "browser.env";
    // The script notes its environment and arguments in a .part file and then renames it. As $0 is
    // the path in browser, the result lands at the path in seen, complete from the moment it
    // appears, so waiting for its existence is enough.
    write_file(browser, "#!/bin/sh\n{ env; echo \"$@\"; } >$0.part; mv $0.part $0.env\n", 0700);
    ServerProcess server(
        vendor.server_environment({{"TAVRO_OPEN_CMD", browser}, {"HOME", folder.path()}, {"DISPLAY", ":7"}}));
    ASSERT_TRUE(server.healthy());

    EXPECT_EQ(post(server, "/local/login"), R"(200 {"started":true})");
    ASSERT_TRUE(eventually([&] { return std::filesystem::exists(seen); }));
    // The page was closed, and the person clicks again.
    std::filesystem::remove(seen);
    EXPECT_EQ(post(server, "/local/login"), R"(200 {"started":true})");
    ASSERT_TRUE(eventually([&] { return std::filesystem::exists(seen); }));
    EXPECT_EQ(link_status(server)["pending"], true);
    EXPECT_THAT(read_file(seen), AllOf(HasSubstr("DISPLAY=:7"), HasSubstr(folder.path() / "tavro-link-")));
    // The browser's argument is the path of a page, not the sign-in address itself. A command line
    // can be listed by other processes, so code_challenge must not stand in it.
    EXPECT_THAT(read_file(seen), Not(HasSubstr("code_challenge"))) << "others could finish the sign-in as theirs";
    for (const std::string& secret : {std::string(kMasterKey), kServiceToken, kAdminToken, kProvisionToken})
        EXPECT_THAT(read_file(seen), Not(HasSubstr(secret)));
    server.signal(SIGTERM);
    EXPECT_EQ(server.wait(), 0);
    for (const auto& entry : std::filesystem::directory_iterator(folder.path()))
        EXPECT_NE(entry.path().extension(), ".html") << "the page was left";
}

TEST(Account, LeavesTheAddressToThePersonWhereNoBrowserOpens) {
    StandInProcess vendor;
    const TempFolder folder;
    const auto opener = folder.path() / "opener", errors = folder.path() / "errors";
    // Like xdg-open, it takes a text browser where none is named.
    write_file(opener, "#!/bin/sh\n${BROWSER:-true} $1\n", 0700);
    const auto environment = vendor.server_environment({{"TAVRO_OPEN_CMD", opener}, {"PATH", "/usr/bin:/bin"}});
    const auto open = [](const std::string& address) {
        run_process({"curl", "--silent", "--location", "--noproxy", "*", address});
    };
    ServerProcess server(environment);
    ASSERT_TRUE(server.healthy());
    const auto answer = parse_json(server.send("POST", "/local/login", kServiceToken).body).value();
    ASSERT_TRUE(eventually([&] { return link_status(server).contains("open_in_browser"); }));
    const std::string address = link_status(server)["open_in_browser"];
    // On a busy machine the answer does not wait until the browser's failure is known.
    EXPECT_EQ(answer.value("open_in_browser", address), address);
    open(address);
    ASSERT_TRUE(eventually([&] { return link_status(server)["signed_in"] == true; }));
    EXPECT_TRUE(eventually([&] { return !link_status(server).contains("open_in_browser"); }));

    post(server, "/local/vault", {{"op", "put"}, {"slug", "main"}, {"share", kShare}});
    Child unlock({.arguments = {built_file("tavro-core"), "vault-unlock", "main"},
                  .environment = environment,
                  .pipe_output = true,
                  .log = errors});
    // The command goes on waiting for a visit, so its message is read while it runs, and the final
    // newline shows that the address is complete. All from "http" to the end is taken as the
    // address, so the message must not continue after it.
    ASSERT_TRUE(eventually([&] { return read_file(errors).ends_with('\n'); }));
    const auto told = read_file(errors);
    open(std::string(trim(told.substr(told.find("http")))));
    EXPECT_EQ(unlock.exchange(""), kShare + "\n");
}

// A server that is signed in to a scripted service, which is its relay too.
class ScriptedAccount : public testing::Test {
  protected:
    // The tokens and the /relay route must be in place before the server starts, which is why it
    // is emplaced here and not built as a plain member. An access_exp of 1e12 counts as valid, so
    // "a" is used without a renewal; a later test sets 0 to force one. The relay's own request is
    // forgotten at the end, leaving in requests() just what a test causes.
    ScriptedAccount() {
        LinkFile(data.path(), kMasterKey).change([](Json& stored) {
            stored = {{"refresh", "r"}, {"access", "a"}, {"access_exp", 1e12}};
        });
        service.on("/relay", Reply::websocket());
        server.emplace(
            Environment{{"CORE_LOCAL", "1"}, {"TAVRO_DATA_DIR", data.path()}, {"TAVRO_GATEWAY_AUTH", service.url()}});
        relay = service.wait_for_socket();
        service.forget_requests();
    }

    // Members are destroyed from the last to the first, so the server ends before its data folder
    // and the service it talks to.
    Peer service;
    TempFolder data;
    std::optional<ServerProcess> server;
    std::shared_ptr<Conversation> relay;
};

TEST_F(ScriptedAccount, SendsNothingForARefusedPathSlugOrShare) {
    // A path is /workspaces alone or followed by / or ?, and escapes do not hide its meaning:
    // "/workspaces/%2e%2E/vault/shares/x" stands for "/workspaces/../vault/shares/x" and would
    // leave the allowed part. Two dots are refused even inside a name, as in a..b. A line break in
    // the query could add header lines to the forwarded request.
    for (const auto* path : {"", "/workspace", "/Workspaces", "/workspacesx", "/workspaces/a..b", "/workspaces/./x",
                             "/workspaces/%2e%2E/vault/shares/x", "/workspaces/.%2e%2fvault", "/workspaces/%2e%2e%5cx",
                             "/workspaces/%2e%2e/%ff", "/workspaces\\x", "/workspaces/a b", "/workspaces#",
                             "/workspaces?a\r\nb", "x/workspaces"})
        EXPECT_EQ(post(*server, "/local/api", {{"path", path}}), R"(403 {"error":"path refused"})") << path;
    for (const auto& slug : std::vector<std::string>{"", "Main", "../x", std::string(65, 'x')})
        EXPECT_EQ(post(*server, "/local/vault", {{"op", "put"}, {"slug", slug}}), R"(400 {"error":"bad space name"})");
    EXPECT_EQ(post(*server, "/local/vault", {{"op", "put"}, {"slug", "main"}, {"share", 7}}),
              R"(400 {"error":"put needs a share"})");
    EXPECT_THAT(service.requests(), testing::IsEmpty());
}

TEST_F(ScriptedAccount, ForwardsMethodQueryAndBodyWithTheAccountsToken) {
    // The method is passed on in the case it was given, and the stray % in the query stays as it
    // is. "NO TOKEN" has a blank, so it cannot be an HTTP method and GET is sent. A body of false
    // is sent as text, whereas null means no body.
    post(*server, "/local/api", {{"method", "patch"}, {"path", "/workspaces?q=100%"}, {"body", false}});
    post(*server, "/local/api", {{"method", "NO TOKEN"}, {"path", "/workspaces/a"}, {"body", nullptr}});
    std::vector<std::string> sent;
    for (const auto& r : service.requests())
        sent.push_back(r.method + "|" + r.path + "|" + r.query + "|" + r.header("authorization") + "|" + r.body);
    EXPECT_THAT(sent, testing::ElementsAre("patch|/workspaces|q=100%|Bearer a|false", "GET|/workspaces/a||Bearer a|"));
}

TEST_F(ScriptedAccount, RewordsTheServicesFailuresForTheVaultOnly) {
    const std::string own = R"({"error":"no"})", unreachable = R"(502 {"error":"the Tavro service is not reachable"})";
    // The api column keeps the service's status and JSON, with {} where the body is no JSON, while
    // the vault column has a sentence for 500, 401 and 404. The 302 is handed back and not
    // followed.
    const struct {
        Reply reply;
        std::string vault, api;
    } cases[] = {
        {Reply::text("<html>", 500), R"(500 {"error":"the Tavro service answered HTTP 500"})", "500 {}"},
        {Reply::text(own, 403), "403 " + own, "403 " + own},
        {Reply::text(own, 401),
         R"j(401 {"error":"You are not signed in to Tavro (or the sign-in expired): sign out and in again."})j",
         "401 " + own},
        {Reply::text(own, 404), R"j(404 {"error":"The Tavro service does not have this protection yet (HTTP 404)."})j",
         "404 " + own},
        {Reply::status(302).header("location", "/me"), "302 {}", "302 {}"},
        {Reply::drop(), unreachable, unreachable},
    };
    // The token route needs an answer of its own. Without one, otherwise(reply) would serve the
    // case's failure there too, and a renewal could not succeed.
    service.on("/oauth/token", Reply::json({{"access_token", "b"}}));
    for (const auto& [reply, vault, api] : cases) {
        service.otherwise(reply);
        EXPECT_EQ(post(*server, "/local/vault", {{"slug", std::string(64, 'x')}}), vault);
        EXPECT_EQ(post(*server, "/local/api", {{"path", "/workspaces"}}), api);
    }
}

TEST_F(ScriptedAccount, GivesTheLastListWhileTheServiceIsAwayToWhoeverIsSignedIn) {
    const std::string list = R"("workspaces":[{"slug":"sales"}]})", away = R"("the Tavro service is not reachable")";
    const auto listed = [&] { return post(*server, "/local/api", {{"path", "/workspaces"}}); };
    service.on("/workspaces", Reply::text("{" + list));
    EXPECT_EQ(listed(), "200 {" + list);
    service.on("/workspaces", Reply::text("<html>", 503));
    EXPECT_EQ(listed(), R"(503 {"error":"the Tavro service answered HTTP 503",)" + list);

    service.otherwise(Reply::drop());
    // An expiry of 0 makes the server renew the token first. /workspaces is still scripted to
    // answer 503, so the 502 below comes from the dropped request to /oauth/token. The vault's
    // answer carries the error without the list.
    LinkFile(data.path(), kMasterKey).change([](Json& stored) { stored["access_exp"] = 0; });
    EXPECT_EQ(listed(), R"(502 {"error":)" + away + "," + list);
    EXPECT_EQ(post(*server, "/local/vault", {{"slug", "main"}}), R"(502 {"error":)" + away + "}");

    // A 400 from the token route is a refusal, not an absence, so the account counts as signed out
    // and the remembered list is held back.
    service.on("/oauth/token", Reply::status(400));
    EXPECT_EQ(listed(), R"(401 {"error":"not signed in"})");
}

TEST_F(ScriptedAccount, FailsALogoutThatLeavesTheTokensOnTheDisk) {
    // Nobody, not even root, can rename a file over a folder with something in it, or remove that folder.
    const auto file = data.path() / "gateway-core.json";
    std::filesystem::remove(file);
    std::filesystem::create_directories(file / "inside");
    EXPECT_THAT(post(*server, "/local/logout"), StartsWith(R"(500 {"error":"cannot remove)"));
}

TEST_F(ScriptedAccount, AnswersAHostedAgentThroughTheRelay) {
    const Json call = {
        {"jsonrpc", "2.0"},
        {"id", 1},
        {"method", "tools/call"},
        {"params", {{"name", "sql_query"}, {"arguments", {{"sql", "SELECT 6*7 AS n"}, {"why", "a test"}}}}}};
    // The body is JSON inside a JSON string, and the answer carries the id "q" of its call. The 42
    // can only come from running the query, since the request holds just 6*7.
    relay->send(json_text({{"id", "q"}, {"method", "POST"}, {"path", "/mcp"}, {"body", json_text(call)}}));
    EXPECT_THAT(relay->receive(),
                testing::AllOf(StartsWith(R"({"id":"q","status":200,"headers":{"content-type":"application/json)"),
                               HasSubstr("42")));
    post(*server, "/local/logout");
    relay->wait_for_end();
}

TEST_F(ScriptedAccount, IsTheOwnersBrowserThroughAStreamWhileTheRelayIsConnected) {
    const auto has_browser = [&] {
        return post(*server, "/local/companion", {{"action", "status"}}).starts_with(R"(200 {"connected":true)");
    };
    const auto open_and_ping = [&](int sid) {
        relay->send(json_text({{"t", "stream_open"}, {"sid", sid}, {"path", "/hub"}}));
        relay->send(json_text({{"t", "stream_data"}, {"sid", sid}, {"data", R"({"t":"ping"})"}}));
    };
    const auto pong = [](int sid) {
        return json_text({{"t", "stream_data"}, {"sid", sid}, {"data", R"({"t":"pong"})"}});
    };
    open_and_ping(1);
    EXPECT_EQ(relay->receive(), pong(1));
    EXPECT_TRUE(has_browser());

    // The hub keeps one browser for a person, and closes the older one.
    open_and_ping(2);
    EXPECT_THAT((std::vector{relay->receive(), relay->receive()}),
                testing::UnorderedElementsAre(pong(2), R"({"t":"stream_close","sid":1})"));
    EXPECT_TRUE(has_browser());

    relay->socket().close(4000);
    EXPECT_TRUE(eventually([&] { return !has_browser(); }));
}

TEST(VaultUnlock, TellsRefusalsFromSilenceAndShowsTheBrowserTheTruth) {
    Peer service;
    service.on("/vault/unlock", [](const KeptRequest& asked) {
        return Reply::status(302).header("location",
                                         asked.parameter("redirect_uri") + "?code=c&state=" + asked.parameter("state"));
    });
    const std::string unreadable = "2||the Tavro service answered with an unreadable share\n";
    const auto *unlocked = "Your Tavro data is opening", *wrong_account = "This account does not hold the key",
               *failed = "Your account is not the reason";
    // Exit status 2 stands for an answer that settles the matter, 3 for a 503 or silence, where a
    // later try may succeed. Just the 403 tells the person that the account lacks the key; the
    // other failures must not blame it.
    const struct {
        Reply reply;
        std::string outcome;
        const char* shown;
    } cases[] = {
        {Reply::json({{"share", kShare}}), "0|" + kShare + "\n|", unlocked},
        {Reply::json({{"share", kShare + "x"}}), unreadable, failed},
        {Reply::text("<html>"), unreadable, failed},
        {Reply::status(302).header("location", "/"), "2||the Tavro service refused the unlock (HTTP 302)\n", failed},
        {Reply::text("<html>", 403), "2||the Tavro service refused the unlock (HTTP 403)\n", wrong_account},
        {Reply::text("<html>", 503), "3||the Tavro service refused the unlock (HTTP 503)\n", failed},
        {Reply::drop(), "3||the Tavro service is not reachable\n", failed},
    };
    for (const auto& [reply, outcome, shown] : cases) {
        // Each case gets a new folder, so a page left by an earlier one cannot satisfy the wait
        // below.
        const TempFolder folder;
        const auto page = folder.path() / "page";
        service.on("/vault/release", reply);
        EXPECT_EQ(vault_unlock({{"TAVRO_GATEWAY_AUTH", service.url()}, {"TAVRO_OPEN_CMD", browser_in(folder.path())}},
                               "main"),
                  outcome);
        ASSERT_TRUE(eventually([&] { return std::filesystem::exists(page); }));
        EXPECT_THAT(read_file(page), HasSubstr(shown)) << outcome;
    }
    EXPECT_EQ(vault_unlock({{"TAVRO_GATEWAY_AUTH", "nowhere"}}, "main"), "2||service address invalid\n");
    service.stop();
    EXPECT_EQ(vault_unlock({{"TAVRO_GATEWAY_AUTH", service.url()}}, "main"), "3||the Tavro service is not reachable\n")
        << "at once, and not after the time that a person has";
}

}  // namespace
}  // namespace tavro::test
