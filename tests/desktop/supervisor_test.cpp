/*
 * Runs the engine supervisor against shell scripts that stand in for the server program.
 * ScriptedApp drives the whole application and ScriptedEngine a single Engine in this process. The
 * scripts leave files in the folder they run in, which the tests read back, while HTTP on the
 * chosen port is answered by the test process itself. A script's life and its port are therefore
 * independent, which lets a test kill one and keep the other. States that other processes bring
 * about are polled with eventually().
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <future>

#include "base/cancel.h"
#include "base/files.h"
#include "core/engine.h"
#include "core/environment.h"
#include "scripted_server.h"
#include "support/variable.h"

namespace tavro::test {
namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::MatchesRegex;

// The kernel separates the entries with NUL bytes. Each is cut at its first '=', so a value may
// contain more of them, and a piece without any is skipped.
Environment environment_in(const fs::path& file) {
    Environment environment;
    for (const auto& setting : split(read_file(file), '\0'))
        if (const auto sign = setting.find('='); sign != std::string::npos)
            environment[setting.substr(0, sign)] = setting.substr(sign + 1);
    return environment;
}

// A missing status file means that the process is gone, and the fallback text makes the search
// succeed then. A zombie counts as ended too, because it may wait a while for its parent to
// collect it.
bool has_ended(const std::string& pid) {
    return read_if_present("/proc/" + pid + "/status").value_or("zombie").find("zombie") != std::string::npos;
}

TEST(Supervisor, GivesTheServerItsOwnEnvironmentAndPublishesItsPort) {
    // $$ is the shell itself, so environ shows exactly what the supervisor handed over. grep reads
    // its own status, which works because a child inherits the signal mask of the shell.
    ScriptedApp app(
        "cat /proc/$$/environ >environ; readlink /proc/$$/fd/0 >input; grep -E '^Sig(Blk)' /proc/self/status "
        ">signals; " +
            kStay,
        {{"TAVRO_MASTER_KEY", kMasterKey},
         {"CORE_BIND", "0.0.0.0"},
         {"DISPLAY", ":7"},
         {"TAVRO_GATEWAY_AUTH", "http://127.0.0.1:9"},
         {"TAVRO_CATALOG_URL", "http://127.0.0.1.example"}});
    app.pid();
    const auto core_json = app.session.app_folder() / "core.json";
    EXPECT_FALSE(fs::exists(core_json)) << "before the server is healthy";
    app.listen();

    const auto given = environment_in(app.session.home() / "environ");
    // The port and the token differ from run to run, so they are taken from the result and then
    // used in the expected values below.
    const auto port = app->state()["engine"]["port"].dump(), token = given.at("CORE_SERVICE_TOKEN");
    const auto admin_token = app.session.app_folder() / "admin.token";
    EXPECT_THAT(token, MatchesRegex("[0-9a-f]{48}"));
    // Equality also catches variables that leak through: CORE_BIND is not among the additions, nor
    // is the catalog URL, whose host only begins like the loopback address. DISPLAY and the
    // gateway address are passed on.
    EXPECT_EQ(given, app.session.environment({{"CORE_LOCAL", "1"},
                                              {"PORT", port},
                                              {"TAVRO_DATA_DIR", app.session.app_folder() / "data"},
                                              {"CORE_WORKSPACE", "default"},
                                              {"CORE_SERVICE_TOKEN", token},
                                              {"CORE_ADMIN_TOKEN", read_file(admin_token)},
                                              {"CORE_DEFAULT_RIGHTS", "read,write,schema,destructive"},
                                              {"TAVRO_TELEMETRY", "off"},
                                              {"TAVRO_GATEWAY_AUTH", "http://127.0.0.1:9"},
                                              {"TAVRO_PARENT_PID", std::to_string(app->process().pid())},
                                              {"TAVRO_READY_FD", "3"},
                                              {"TAVRO_OPEN_CMD", "xdg-open"},
                                              {"DISPLAY", ":7"}}));
    EXPECT_EQ(read_file(app.session.home() / "input"), "/dev/null\n");
    // A blocked signal would stay blocked across exec, and a server that inherited such a mask
    // would not notice a polite stop.
    EXPECT_EQ(read_file(app.session.home() / "signals"), "SigBlk:\t0000000000000000\n");
    EXPECT_EQ(read_file(core_json), R"({"port":)" + port + R"(,"token":")" + token + R"(","workspace":"default"})");
    // Both files hold a token, so nobody but their owner may read them.
    for (const auto& file : {core_json, admin_token}) EXPECT_EQ(fs::status(file).permissions(), fs::perms(0600));
}

TEST(Supervisor, PassesOnlyEndpointsThatKeepTokensPrivate) {
    // Encrypted schemes pass with any host, plain ones only with the loopback address. In the last
    // case the @ comes after the slash and so belongs to the path.
    for (const char* address : {"https://a.example", "wss://a.example/relay", "http://127.0.0.1", "http://127.0.0.1:80",
                                "ws://127.0.0.1:1/relay", "http://127.0.0.1/a@b"})
        EXPECT_TRUE(desktop::is_passable_endpoint(address)) << address;
    // A comparison of prefixes would let several of these through. Text before an @ is user
    // information, so the real host there is a.example. The backslash is read differently by
    // different URL parsers, and the last two need a match that covers the whole text.
    for (const char* address : {"", "http://a.example", "HTTPS://a.example", "http://127.0.0.1.example",
                                "http://127.0.0.10", "http://127.0.0.1:1@a.example", "ws://127.0.0.1@a.example",
                                "http://127.0.0.1\\@a.example", "http://127.0.0.1\n.example", "x https://a.example"})
        EXPECT_FALSE(desktop::is_passable_endpoint(address)) << address;
}

TEST(Supervisor, AFailedStartSaysWhyInTheWindowAndTheTray) {
    // The reason quotes the last four lines of output: in the second case a is dropped, the
    // carriage return is removed, and d and e arrive through the error stream. In the third a byte
    // that is not UTF-8 becomes U+FFFD. A script without output gets the general message.
    const std::pair<std::string, std::string> cases[] = {
        {"exit 1", "the core did not start in time"},
        {"printf 'a\\nb\\r\\nc\\n'; printf 'd\\ne\\n' >&2", "the core stopped:\nb\nc\nd\ne"},
        {"head -c 200000 /dev/zero | tr '\\0' '\\n'; printf 'a\\nb\\nc\\nbad \\377'",
         "the core stopped:\na\nb\nc\nbad \uFFFD"},
    };
    for (const auto& [script, reason] : cases) {
        ScriptedApp app(script);
        EXPECT_EQ(app.wait_for_failure(), reason);
        EXPECT_EQ(app->refusal("overview"), reason);
        EXPECT_TRUE(eventually([&] { return app->tray_text("status") == "⚠ The engine stopped: open the window"; }));
        EXPECT_EQ(app->tray()["title"], "⚠");

        // The new reason must replace the old one and quote nothing that the earlier run printed.
        app.set_script("echo again");
        app->invoke("restart_engine");
        app->wait_for_state([](Json& state) { return state["engine"]["detail"] == "the core stopped:\nagain"; });
    }
}

TEST(Supervisor, AFailureBeforeTheSpawnIsShownToo) {
    ScriptedApp app;
    // Without an execute bit exec fails even for root, so the error arises before any script runs.
    write_file(app.session.home() / "bin/tavro-core", "", 0600);
    app.start();
    EXPECT_EQ(app.wait_for_failure(), "cannot start the core: Permission denied");

    fs::remove(app.session.app_folder() / "core.log");
    // A folder in the place of the log cannot be opened for writing. The program still lacks its
    // execute bit, yet this error is the one shown, so the log is opened before the program is
    // started.
    fs::create_directory(app.session.app_folder() / "core.log");
    app->invoke("restart_engine");
    app->wait_for_state([](Json& state) { return state["engine"]["detail"] == "Is a directory"; });
}

TEST(Supervisor, WithoutAServerProgramTheApplicationStillAnswers) {
    ScriptedApp app;
    app.start();
    EXPECT_EQ(app->invoke("restart_engine"), nullptr);
    EXPECT_EQ(json_text(app->state()["engine"]),
              R"({"available":false,"running":false,"port":null,"workspace":"","version":null,"encrypted":null,)"
              R"("detail":"the core is not bundled in this build","work":""})");
    EXPECT_EQ(app->tray_text("status"), "⚠ The engine is missing from this build");
}

TEST(Supervisor, TheServerAmongTheResourcesWins) {
    ScriptedApp app;
    app.set_script("echo beside");
    write_script(app.session.home() / "Resources/tavro-core", "echo resources");
    app.start();
    EXPECT_EQ(app.wait_for_failure(), "the core stopped:\nresources");
}

TEST(Supervisor, AServerThatDiedGetsNoMoreCallsAndIsNoLongerPublished) {
    ScriptedApp app("echo last words; " + kStay);
    // This listener belongs to the test and outlives the script, so after the kill it acts as
    // another program that has got the same port.
    auto& next_owner_of_the_port = app.listen();
    ::kill(app.pid(), SIGKILL);

    EXPECT_EQ(app.wait_for_failure(), "the core stopped:\nlast words");
    EXPECT_EQ(app->state()["engine"]["port"], nullptr);
    EXPECT_FALSE(fs::exists(app.session.app_folder() / "core.json"));
    EXPECT_THAT(app->refusal("overview"), HasSubstr("last words"));
    EXPECT_THAT(next_owner_of_the_port.take("/local/overview"), testing::IsEmpty());
}

TEST(Supervisor, AStrangerOnTheChosenPortGetsNoTokenHoweverHealthyItLooks) {
    // The script keeps running until the file "taken" appears, and then half a second more, which
    // leaves time for a request that must not come.
    ScriptedApp app("until [ -e taken ]; do sleep 0.02; done; sleep 0.5; echo port taken");
    std::atomic<int> requests = 0;
    const Listener stranger(app.starting_port(), [&](const net::Request&) { ++requests; });
    EXPECT_EQ(app->refusal("overview"), "the core is not running");
    write_file(app.session.home() / "taken", "");
    EXPECT_EQ(app.wait_for_failure(), "the core stopped:\nport taken");
    // Not even a health check may reach the stranger, since an answer on the port does not prove
    // whose it is.
    EXPECT_EQ(requests, 0);

    // The outcome of the start waits for the next server.
    app.set_script(kStay);
    app->invoke("restart_engine");
    auto& server = app.listen();
    EXPECT_TRUE(eventually([&] { return !server.take(R"(/local/track {"action":"engine_failed")").empty(); }));
}

// A supervisor in this process, with a script in the server's place that runs in the same folder.
struct ScriptedEngine {
    ScriptedEngine(const std::string& script, desktop::EngineLimits limits)
        : engine(folder.path(), folder.path() / "tavro-core", limits) {
        write_script(folder.path() / "tavro-core", script);
    }
    // Blocks until the start has succeeded or failed, and gives the error text, which is empty on
    // success. Tests that watch a start in progress call it through std::async.
    std::string start() {
        return error_of([&] { engine.start({}, std::nullopt, engine.next_stop()); });
    }

    // The order matters: engine is built from the folder's path, and being last it is destroyed
    // first, while the folder and HOME still exist.
    const TempFolder folder;
    const Variable home{"HOME", folder.path()};
    desktop::Engine engine;
};

TEST(Supervisor, AServerThatIsNotHealthyInTimeEndsTogetherWithItsTools) {
    // The background sleep inherits the ignored TERM, so a polite signal cannot end it. The shell
    // then takes TERM normally again, which leaves the tool as the process that needs a harder
    // stop.
    ScriptedEngine scripted("trap '' TERM; sleep 100 & echo $! >pids; trap - TERM; " + kStay, {.start = 3s});
    EXPECT_EQ(scripted.start(), "the core did not start in time");
    for (const auto& pid : split(trim(read_file(scripted.folder.path() / "pids")), '\n'))
        EXPECT_TRUE(eventually([&] { return has_ended(pid); }));
}

TEST(Supervisor, AServerThatSaysThatItGetsOnHasTheTimeThatItNeeds) {
    // Thirty messages at 0.1 s apart take about 3 s, longer than the limit of 2 s, so the start
    // succeeds only if a message on descriptor 3 extends the time.
    ScriptedEngine scripted("for i in $(seq 30); do echo 'Waiting for your keyring…' >&3; sleep 0.1; done; " + kStay,
                            {.start = 2s});
    write_file(scripted.folder.path() / "listening", "");
    auto started = std::async(std::launch::async, [&] { return scripted.start(); });
    EXPECT_TRUE(eventually([&] { return scripted.engine.status().work == "Waiting for your keyring…"; }));
    EXPECT_EQ(started.get(), "");
    EXPECT_EQ(scripted.engine.status().work, "");
}

TEST(Supervisor, ACallHasATimeLimitButABackupGoesOn) {
    ScriptedEngine scripted(kStay, {.call = 1s});
    auto& engine = scripted.engine;
    auto started = std::async(std::launch::async, [&] { return scripted.start(); });
    ASSERT_TRUE(eventually([&] { return engine.status().port.has_value(); }));
    // The handler uses this flag and backup_began, so both are declared before the listener and
    // outlive it.
    CancelFlag answers;
    std::atomic<bool> backup_began = false;
    const Listener server(*engine.status().port, [&](const net::Request& request) {
        if (request.path == "/local/backup") backup_began = true;
        if (request.path != "/health") (void)sleep_for(answers.token(), 100s);
    });
    // The script may report itself ready only now that something answers on its port.
    write_file(scripted.folder.path() / "listening", "");
    ASSERT_EQ(started.get(), "");
    const auto call = [&](const char* path) { return error_of([&] { engine.local("POST", path); }); };
    auto backup = std::async(std::launch::async, call, "/local/backup");
    // The backup has to be waiting before the next call begins. It then waits through that call's
    // full second and still ends without an error.
    EXPECT_TRUE(eventually([&] { return backup_began.load(); }));

    EXPECT_THAT(call("/local/overview"), HasSubstr("did not answer within 1 s"));
    answers.raise();
    EXPECT_EQ(backup.get(), "");
}

TEST(Supervisor, ThePortOfARunThatCrashedIsWithdrawnAlsoWhenNoServerStarts) {
    const TempFolder folder;
    write_file(folder.path() / "core.json", "{}");
    // The constructor alone has to remove the file, as start() is never called here.
    const desktop::Engine engine(folder.path(), std::nullopt);
    EXPECT_FALSE(fs::exists(folder.path() / "core.json"));
}

TEST(Supervisor, LockingEndsAStartAndThoseThatWaitWithoutAnErrorText) {
    // The first start hangs and ignores TERM, and the two restarts queue behind it. lock_now must
    // end all three and return only when the process is gone, which is why the next check does not
    // poll.
    ScriptedApp app("echo starting; trap '' TERM; " + kStay);
    const auto starting = app.pid();
    app->invoke("restart_engine");
    app->invoke("restart_engine");
    app->invoke("lock_now");

    EXPECT_FALSE(is_alive(starting));
    EXPECT_EQ(app->refusal("overview"), "the core is not running");
    // The starts that gave up report their failure to the next server, so by then all three have ended.
    app.set_script(kStay);
    app->invoke("restart_engine");
    auto& server = app.listen();
    // Each poll adds what it took, so the reports may arrive one by one until there are three.
    std::size_t failures = 0;
    EXPECT_TRUE(
        eventually([&] { return (failures += server.take(R"(/local/track {"action":"engine_failed")").size()) == 3; }));
    // A single line shows that the script ran once: the starts that waited gave up without
    // launching it.
    EXPECT_EQ(read_file(app.session.app_folder() / "core.log"), "starting\n");
}

TEST(Supervisor, AServerThatIgnoresTheStopIsKilledBeforeTheNextOneStarts) {
    // kill -0 only tests whether a process exists, so "overlap" appears if a former server is
    // still alive. The trap notes the request to stop and carries on, so a kill has to follow.
    ScriptedApp app("for old in $(cat pids); do kill -0 $old && touch overlap; done; trap 'touch asked' TERM; " +
                    kStay);
    app.listen();
    app.pid();
    app->invoke("restart_engine");
    app.pid(2);
    EXPECT_TRUE(fs::exists(app.session.home() / "asked"));
    EXPECT_FALSE(fs::exists(app.session.home() / "overlap"));
}

}  // namespace
}  // namespace tavro::test
