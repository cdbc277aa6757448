// The whole application with the real server, the stand-in and a real keyring.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "scripted_server.h"
#include "support/crash.h"
#include "support/stand_in.h"

namespace tavro::test {
namespace {

namespace fs = std::filesystem;
using testing::StartsWith;

// The port comes from a state snapshot taken earlier, so this can still be asked after the
// application itself has gone. An exchange that throws nothing counts as an answer: error_of then
// gives an empty text. The HTTP status is not looked at.
bool answers(const Json& state) {
    const auto health = "http://127.0.0.1:" + state.at("engine").at("port").dump() + "/health";
    return error_of([&] { net::HttpClient().send({.url = health}); }).empty();
}

TEST(Application, TheFirstRunMakesTheKeyAndOpensTheWindowAndTheSecondDoesNeither) {
    const DesktopSession session;
    // The optional lets one session see two runs. The keyring item and the application folder
    // belong to the session, so the second Driver, put in place further down, finds what the first
    // one left.
    std::optional<Driver> app(session.environment());
    auto state = app->wait_until_running();
    // Joining the names in the order of the state pins both which top-level members there are and
    // their order. A new member has to be added to this text too.
    std::vector<std::string> keys;
    for (const auto& member : state.items()) keys.push_back(member.key());
    EXPECT_EQ(join(keys, " "), "engine lock settings account identity connector_url update_ready updater paths");
    EXPECT_EQ(state["engine"]["encrypted"], true);
    EXPECT_EQ(json_text(state["lock"]), R"({"protected":false,"locked":false,"availability":"available","reason":null,)"
                                        R"("recovery_primary":false,"has_recovery":false,"retry_in":0})");
    EXPECT_EQ(app->tray()["opened"], 1);
    EXPECT_THAT(app->invoke("backup_now").get<std::string>(), StartsWith("Backup written: manual-"));
    // The item is read while the first run is still up and kept for the end of the test, where the
    // second run must have left the same text in the keyring.
    const auto key = session.item("tavro-data").value();
    EXPECT_EQ(key.size(), 64u);

    // An exit code of 0 is not enough: by the time stop returns, the server must have stopped
    // answering and core.json, which holds its port and token, must be gone.
    EXPECT_EQ(app->stop(), 0);
    EXPECT_FALSE(answers(state));
    EXPECT_FALSE(fs::exists(session.app_folder() / "core.json"));

    app.emplace(session.environment());
    app->wait_until_running();
    // The count starts again with each process, so 0 means that this second run opened no window,
    // whereas the first run had counted 1.
    EXPECT_EQ(app->tray()["opened"], 0);
    EXPECT_EQ(session.item("tavro-data"), key);
}

TEST(Application, ACrashLeavesNoCoreFile) {
    const CoresAllowed allowed;
    const DesktopSession session;
    Driver app(session.environment());
    // The crash has to hit a process that is fully up, since the key is in use by then and a core
    // file could contain it.
    app.wait_until_running();
    EXPECT_FALSE(crash_leaves_core(app.process().pid()));
}

TEST(Application, TheTrayOpensTheWindowSignsOutAndQuits) {
    const DesktopSession session;
    const StandInProcess vendor;
    Driver app(session.environment({{"TAVRO_GATEWAY_AUTH", vendor.url()}}));
    const auto state = app.wait_until_running();
    app.sign_in();
    auto menu = parse_json(R"({"items":[
        {"id":"version","text":"","enabled":false},
        {"id":"status","text":"● Connected as owner@stand-in.example","enabled":false},
        {"id":"log","text":"Open the log","enabled":true},
        {"id":"signout","text":"Sign out of Tavro","enabled":true},
        {"id":"update","text":"Updates: local version","enabled":false},
        {"id":"quit","text":"Quit Tavro","enabled":true}],"title":"","opened":1})")
                    .value();
    // The version text is left open in the literal and filled from the VERSION file, so a new
    // version number needs no change to this test.
    menu["items"][0]["text"] = "Tavro " + std::string(trim(read_file(source_file("apps/desktop/VERSION"))));
    std::string shown;
    // The predicate stores each menu that it reads in shown. When the wait runs out, the failure
    // therefore prints the last menu seen and not just a false.
    EXPECT_TRUE(eventually([&] { return (shown = json_text(app.tray())) == json_text(menu); })) << shown;
    EXPECT_EQ(app.state()["identity"], nullptr) << "while the key is not protected";

    // The opened count is followed through the whole test: 1 from the first start, 2 once signing
    // out has brought the window up, and 3 after the menu's own entry.
    app.choose("signout");
    EXPECT_TRUE(eventually([&] { return app.tray()["opened"] == 2; }));
    app.wait_for_state([](Json& now) { return now["account"]["signed_in"] == false; });
    app.choose("open");
    EXPECT_TRUE(eventually([&] { return app.tray()["opened"] == 3; }));

    app.choose("quit");
    EXPECT_EQ(app.process().wait(), 0);
    EXPECT_FALSE(answers(state));
}

TEST(Application, ASignOutWhileTheServerStartsIsNotLost) {
    const DesktopSession session;
    const StandInProcess vendor;
    Driver app(session.environment({{"TAVRO_GATEWAY_AUTH", vendor.url()}}));
    app.wait_until_running();
    app.sign_in();
    // The server reads its key before anything else.
    session.keyring_fault(R"([ $1 = lookup ] && until [ -e "$HOME/go" ]; do sleep 0.02; done)");
    app.invoke("restart_engine");
    // A port without running is the state between launching the server and its first healthy
    // answer. The blocked key lookup holds the server there, so the sign-out below is sure to fall
    // into that gap.
    app.wait_for_state([](Json& state) { return state["engine"]["port"].is_number() && !state["engine"]["running"]; });

    auto sign_out = std::async(std::launch::async, [&] { return app.refusal("account_logout"); });
    // The timeout is the expected result: the sign-out must still be waiting for the server after
    // 300 ms, neither refused nor reported as done. The file go then ends the lookup loop, and the
    // empty refusal shows that the same call went through.
    EXPECT_EQ(sign_out.wait_for(std::chrono::milliseconds(300)), std::future_status::timeout);
    write_file(session.home() / "go", "");
    EXPECT_EQ(sign_out.get(), "");
    EXPECT_EQ(app.state()["account"]["signed_in"], false);
}

TEST(Application, SigningInStartsAServerThatHasStopped) {
    const DesktopSession session;
    const StandInProcess vendor;
    // The fault is set before the Driver exists, so that already the first start of the server
    // fails. The wait for a non-empty detail below makes sure that this failure is over.
    session.keyring_fault("exit 1");
    Driver app(session.environment({{"TAVRO_GATEWAY_AUTH", vendor.url()}}));
    app.wait_for_state([](Json& state) { return state["engine"]["detail"] != ""; });
    // Emptying the log separates the two starts. Whatever it holds after account_login was written
    // by the start that this command caused, so the reason in the refusal cannot be a leftover.
    write_file(session.app_folder() / "core.log", "");
    EXPECT_THAT(app.refusal("account_login"), StartsWith("the core stopped:"));
    EXPECT_NE(read_file(session.app_folder() / "core.log"), "") << "the reason is that of an earlier start";

    session.keyring_fault("");
    app.sign_in();
    // The pages opened so far are counted after the first sign-in. A sign-in following lock_now
    // must end signed in with the count unchanged, which means the stored account was taken up
    // again.
    const auto pages = session.opened().size();
    app.invoke("lock_now");
    app.invoke("account_login");
    EXPECT_EQ(app.state()["account"]["signed_in"], true);
    EXPECT_EQ(session.opened().size(), pages) << "whoever is signed in needs no browser";
}

TEST(Application, SavingTheSettingsRestartsTheServerWithThem) {
    const DesktopSession session;
    Driver app(session.environment());
    app.wait_until_running();
    // Three saves in quick succession ask for overlapping restarts, and the last must win. The
    // unknown member is ignored, and " three " is stored without its outer spaces.
    for (const char* name : {"one", "two", " three "})
        app.invoke("save_settings", {{"settings", {{"workspace", name}, {"unknown", 1}}}});
    EXPECT_EQ(app.state()["settings"]["workspace"], "three");
    // The saved settings show at once, but the server needs time to come back with them. A command
    // that fails during the restart counts as not yet, because error_of turns the exception into
    // text and the predicate stays false.
    EXPECT_TRUE(eventually([&] {
        Json overview;
        return error_of([&] { overview = app.invoke("overview"); }).empty() && overview["space"] == "three";
    }));
}

TEST(Application, ItsServerDoesNotOutliveItsCrash) {
    const DesktopSession session;
    Driver app(session.environment());
    const auto state = app.wait_until_running();
    ASSERT_TRUE(answers(state));
    // SIGKILL cannot be caught, so the application gets no chance to stop its server. The server
    // has to go by itself, and the assertion above proves that it was there to begin with.
    app.process().signal(SIGKILL);
    app.process().wait();
    EXPECT_TRUE(eventually([&] { return !answers(state); }));
}

TEST(Application, TheRunAfterACrashWaitsForTheOldServer) {
    const DesktopSession session;
    Driver crashed(session.environment());
    crashed.wait_until_running();
    // The next server may have the same port, and takes another token.
    const auto server = parse_json(read_file(session.app_folder() / "core.json")).value();
    const net::ClientRequest call{.url = "http://127.0.0.1:" + server.at("port").dump() + "/local/status",
                                  .headers = {{"Authorization", "Bearer " + server.at("token").get<std::string>()}}};
    // The status starts at 0, so a failed connection and a refused token both give false. With the
    // old token in the call, a 200 can come only from the old server, even if the new one has
    // taken its port.
    const auto serves = [&] {
        int status = 0;
        error_of([&] { status = net::HttpClient().send(call).status; });
        return status == 200;
    };
    ASSERT_TRUE(serves());
    crashed.process().signal(SIGKILL);
    crashed.process().wait();

    Driver app(session.environment());
    app.wait_until_running();
    // There is no polling here on purpose: once the second run reports that it is running, the old
    // server must already be gone.
    EXPECT_FALSE(serves()) << "two servers are on the same data";
}

TEST(Application, AKeyringThatDoesNotAnswerGetsNoNewKeyOverTheOldOne) {
    const DesktopSession session;
    Driver app(session.environment());
    app.wait_until_running();
    const auto key = session.item("tavro-data");
    const auto log = session.app_folder() / "core.log";

    // A new data folder is the one case in which the server makes a key.
    for (const char* fault : {"[ $1 = lookup ] && exit 1", "[ $1 = store ] || exit 1"}) {
        session.keyring_fault(fault);
        app.invoke("lock_now");
        write_file(log, "");
        app.invoke("save_settings", {{"settings", {{"data_dir", session.home() / "new"}}}});
        EXPECT_TRUE(eventually([&] { return read_file(log) == "the keychain refused the key\n"; }));
        EXPECT_EQ(session.item("tavro-data"), key);
    }
}

TEST(Application, TheDriverServesThePageAsItIsInTheCheckout) {
    const DesktopSession session;
    Driver app(session.environment());
    for (const auto& [path, file, type] : {
             std::tuple{"/icons/icon-512.png", "apps/desktop/ui/icons/icon-512.png", "image/png"},
             {"/tavro.css", "packages/ui/tavro.css", "text/css; charset=utf-8"},
             {"/state.js", "packages/ui/state.js", "text/javascript; charset=utf-8"},
         }) {
        const auto response = app.send("GET", path);
        // Comparing inside EXPECT_TRUE keeps the bytes of the image out of the failure message,
        // where EXPECT_EQ would print both sides.
        EXPECT_TRUE(response.body == read_file(source_file(file))) << path;
        EXPECT_EQ(response.headers.find("content-type"), type);
        EXPECT_EQ(response.headers.find("content-security-policy"),
                  "default-src 'self'; connect-src 'self'; img-src 'self' data:");
    }
    EXPECT_EQ(app.send("GET", "/missing.js").status, 404);
    const std::string script = R"(<script src="/invoke.js"></script>)", page = app.send("GET", "/").body;
    // The added script must be the first on the page, so that it has run before the page's own
    // scripts need it. Taking it out again must give index.html byte for byte.
    EXPECT_EQ(page.find("<script"), page.find(script));
    EXPECT_EQ(replace_all(page, script, ""), read_file(source_file("apps/desktop/ui/index.html")));
}

}  // namespace
}  // namespace tavro::test
