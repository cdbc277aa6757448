/*
 * Tests how the schedules of connector streams are enabled, run, paused and resumed, against a
 * test workspace and a provider whose answers each test sets. Most tests prepare a connector,
 * enable its schedule as an administrator, and tick, which starts the due jobs and waits for them.
 * Time is moved by writing next_run and other columns with SQL. Results are read from the
 * schedule's status, the recorded runs, the health report and the console's overview. Enabling
 * needs a clean dry run of the current version, so each new definition must be followed by one
 * before the schedule can go on.
 */
#include "connections/schedules.h"

#include "connections/connection_changes.h"
#include "connectors/connection_status.h"
#include "console/overview.h"
#include "runs/run_jobs.h"
#include "support/run_space.h"
#include "transforms/packs.h"

namespace tavro::test {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using Texts = std::vector<std::string>;

// The cursor on id is what a script reads as ctx.cursor, so a run can continue after the last id.
constexpr const char* kHourly = R"({"schedule":{"every_minutes":60},"incremental":{"cursor_field":"id"}})";
constexpr const char* kChanged =
    "the connector changed: it needs a clean dry run and an administrator to enable the schedule again";

struct Schedules : RunSpace {
    Json schedule() { return call("connector_schedule_status")["schedules"].at(0); }
    // Joins three members into one text: whether the schedule is on, how its last run ended and
    // why it is paused. After a good run this is [true,"ok",null].
    std::string outcome() { return members(schedule(), {"enabled", "last_status", "paused_reason"}); }
    // The version is the one that the administrator has read. Null leaves out the comparison with
    // the current version.
    void turn(bool on, const Json& version = nullptr) {
        schedule_set(Caller::administrator(store, "boss"), {"crm", "items", on, version});
    }
    void enable() { turn(true); }
    // With a sign-in of a person, whose access token is "a".
    void define_signed_in(const char* code) {
        // Tests that need a lost sign-in replace this answer later with a 400 or a 503.
        provider.on("/token", Reply::json({{"access_token", "a"}}));
        define(code, kHourly,
               json_text({{"auth",
                           {{"kind", "oauth2"},
                            {"secret", nullptr},
                            {"grant", "authorization_code"},
                            {"authorize_url", provider.url("/authorize")},
                            {"token_url", provider.url("/token")},
                            {"client_id_secret", "token"},
                            {"client_secret_secret", "token"}}}})
                   .c_str());
        // Stores the refresh token directly, so no browser has to go through the authorize page.
        // The client's id and its secret are both read from the one secret called token.
        with_writer(store, "admin", [](db::Connection& db) {
            connection_secrets_merge(db, "crm", "default", {{"token", kToken}, {kRefreshToken, "refresh"}});
        });
    }

    // Entering a secret is more than storing it: a schedule that was paused by a refusal goes on,
    // and its next run becomes due at once.
    void enter_secret() {
        connector_secrets_set(state.providers.connectors.tokens, Caller::administrator(store), "crm", "default",
                              {{"token", "another"}});
    }

    // Returns while the jobs may still be running, so that a test can change something in the
    // middle of a run.
    std::vector<std::shared_ptr<Job>> start_tick() { return run_due_schedules(state.run_services(), store); }
    // error_of catches what wait throws, so a failed run does not end the test and can be judged
    // by what it recorded. Each job gets at most 60 seconds.
    static void finish(const std::vector<std::shared_ptr<Job>>& jobs) {
        for (const auto& job : jobs) error_of([&] { job->wait(std::chrono::seconds(60)); });
    }
    // Gives the number of jobs that it started.
    std::size_t tick() {
        const auto jobs = start_tick();
        finish(jobs);
        return jobs.size();
    }
    // Expects one job however many connections the schedule has, since one job runs them all in
    // turn.
    void tick_when_due() {
        execute("UPDATE _tavro_connector_schedule SET next_run='2020-01-01 00:00:00'");
        EXPECT_EQ(tick(), 1U);
    }
};

TEST_F(Schedules, AnAgentAsksAndOnlyAPersonSwitchesOn) {
    prepare("");
    EXPECT_THAT(call_on_stream("connector_schedule_request_enable").get<std::string>(),
                StartsWith("the stream declares no schedule: give it"));
    EXPECT_EQ(call("connector_schedule_status")["schedules"].size(), 0U);
    // prepare made version 1. This definition is version 2, for which no dry run counts yet, so
    // both the agent's request and the administrator's switch are refused.
    define("", kHourly);
    EXPECT_EQ(outcome(), R"([false,null,"it needs a clean dry run, and an administrator to enable it"])");
    EXPECT_EQ(call_on_stream("connector_schedule_request_enable"), "no clean dry run in version 2: run it first");
    EXPECT_EQ(error_of([&] { enable(); }), "no clean dry run in version 2: run it first");

    dry_run();
    // With its row gone, the request has to write the schedule again. It records who asked in
    // requested_by and leaves enabled_by and next_run null, so the tick below finds nothing to
    // start.
    execute("DELETE FROM _tavro_connector_schedule");
    EXPECT_EQ(call_on_stream("connector_schedule_request_enable"), json(R"({"requested":true,"enabled":false,
        "next":"a person enables it in the console (https://tavro.example/console); you cannot enable it yourself"})"));
    EXPECT_EQ(schedule(), json(R"({"connector":"crm","stream":"items","enabled":false,"every_minutes":60,
        "next_run":null,"last_run":null,"last_status":null,"paused_reason":null,"requested_by":"ana@example.com",
        "enabled_by":null,"connections":null})"));
    EXPECT_EQ(tick(), 0U);

    // 1 is an outdated version, and the text "2" is not the number 2, so neither is accepted.
    for (const auto& other : {Json(1), Json("2")})
        EXPECT_THAT(error_of([&] { turn(true, other); }), StartsWith("the connector 'crm' changed since you read it"));
    turn(true, 2);
    EXPECT_EQ(call_on_stream("connector_schedule_request_enable")["enabled"], true);
    // Switching off is accepted with the outdated version 1, unlike switching on.
    turn(false, 1);
    EXPECT_EQ(outcome(), R"([false,null,"paused by an administrator"])");
    EXPECT_EQ(tick(), 0U);
}

TEST_F(Schedules, ADueScheduleRunsOnceAndAdvances) {
    // Each run emits the id after its cursor: 0 + 1 = 1 in the first and 1 + 1 = 2 in the second.
    // The ids in the table therefore count the runs.
    prepare("ctx.emit({id: Number(ctx.cursor) + 1})", kHourly);
    enable();
    // Enabling makes the schedule due at once. The first tick moves next_run on, so the second one
    // starts nothing.
    EXPECT_EQ(tick(), 1U);
    EXPECT_EQ(tick(), 0U);
    tick_when_due();
    EXPECT_EQ(tick(), 0U) << "missed periods give one run";
    EXPECT_EQ(outcome(), R"([true,"ok",null])");
    EXPECT_EQ(rows("SELECT id FROM items ORDER BY id"), "1 2");
    // The next run is counted from now and not from the planned time. An hour after 2020-01-01
    // 00:00 would still be in the past and would start a run at each tick until the present was
    // reached.
    EXPECT_EQ(rows("SELECT next_run > datetime('now','+55 minutes') FROM _tavro_connector_schedule"), "1");
    EXPECT_EQ(call("connector_run_list")["runs"][0]["by"], "scheduler@local.tavro");
    // The scheduler signs its runs with an address of its own but must not appear among the people
    // of the workspace.
    EXPECT_EQ(rows("SELECT email FROM _tavro_people"), "ana@example.com");
}

TEST_F(Schedules, NoPolicyBindsTheScheduler) {
    // Rows of a plain table take the way of an agent's write, which asks for the writer's policies.
    call("table_define", json(R"({"name":"items","primary_key":["id"],
        "columns":[{"name":"id"},{"name":"name"},{"name":"size","type":"integer"}]})"));
    // The second record stores what the query counts in the middle of the run. A size of 1 shows
    // that the query was answered and that it saw the first record.
    prepare("ctx.emit({id: 1}); ctx.emit({id: 2, size: ctx.query('SELECT count(*) FROM items').rows[0][0]})", kHourly);
    enable();
    // The scheduler's address joins a team whose policy lists no table, and both rows still have
    // to arrive.
    join_team("Locked", "scheduler@local.tavro");
    policy("p", "team", "Locked", R"({"tables":{}})");
    tick();
    EXPECT_EQ(rows("SELECT size FROM items WHERE id='2'"), "1");
}

TEST_F(Schedules, AChangeSwitchesThemOffOrDoesNotHappen) {
    prepare("", kHourly);
    enable();
    // Makes each update of a schedule fail. The definition has to pause the schedule, so it fails
    // as a whole and the connector stays at version 1.
    execute("CREATE TRIGGER broken BEFORE UPDATE ON _tavro_connector_schedule BEGIN SELECT RAISE(ABORT,'no'); END");
    auto spec = call("connector_get", {{"name", "crm"}})["spec"];
    EXPECT_EQ(call("connector_define", {{"name", "crm"}, {"spec", spec}}), "database: no");
    EXPECT_EQ(rows("SELECT version FROM _tavro_connectors"), "1");

    execute("DROP TRIGGER broken");
    // The spec goes back just as it was read, and this still counts as a change that pauses the
    // schedule.
    const auto changed = call("connector_define", {{"name", "crm"}, {"spec", spec}});
    EXPECT_EQ(json_text(changed["schedules_paused"]), R"(["items"])");
    EXPECT_THAT(changed["next"].get<std::string>(), HasSubstr("This change paused the schedule of items: after a"));
    EXPECT_EQ(members(schedule(), {"enabled", "next_run", "paused_reason"}), json_text({false, nullptr, kChanged}));
    const auto problems = [&] { return call("workspace_health")["problems"].dump(); };
    EXPECT_THAT(problems(), HasSubstr("schedule paused, crm.items: the connector changed: it needs a clean dry run"));
    // A clean dry run alone does not enable the schedule again. It only changes the reason, which
    // now names the administrator's step.
    dry_run();
    EXPECT_THAT(problems(), HasSubstr("schedule paused, crm.items: the dry run was clean: an administrator enables"));
    // A pause that an administrator chose is no problem to report, unlike one that a change
    // caused.
    turn(false);
    EXPECT_THAT(problems(), testing::Not(HasSubstr("schedule paused")));
    // The schedule is off already, so this change has nothing to pause and does not mention it.
    EXPECT_FALSE(call("connector_define", {{"name", "crm"}, {"spec", spec}}).contains("schedules_paused"));
    // The stream items is gone from the spec, and its schedule goes with it.
    define("", R"({"name":"others","target_table":"others"})");
    EXPECT_EQ(rows("SELECT stream FROM _tavro_connector_schedule"), "others");
}

TEST_F(Schedules, RunWithTheConnectionsThatAPersonChose) {
    prepare("ctx.emit({id: 1})", kHourly);
    for (const char* connection : {"b", "c"}) connect(connection);
    // nullopt stands for all connections, while a list names the chosen ones. One unknown name,
    // like x here, refuses the whole list.
    const auto choose = [&](const char* stream, std::optional<Texts> connections) {
        return error_of([&] { schedule_set_connections(Caller::administrator(store), "crm", stream, connections); });
    };
    EXPECT_THAT(choose("nothing", std::nullopt), StartsWith("unknown stream 'nothing'"));
    EXPECT_EQ(choose("items", Texts{"b", "x"}), "no connection 'x' on crm");
    enable();
    choose("items", Texts{"default", "b"});
    // The last member is true because the connections were named one by one. The options leave out
    // c and come sorted by name, not in the order of the choice.
    const auto options = schedule_connection_options(*store_reader(store), "crm", "items");
    EXPECT_EQ(json_text({options.connections, options.named}),
              R"([[{"connection":"b","label":"b"},{"connection":"default","label":"default"}],true])");
    tick();
    choose("items", std::nullopt);
    tick_when_due();
    // The first tick ran b and default, the second all three. Within a tick the runs follow the
    // names of the connections.
    EXPECT_EQ(rows("SELECT connection FROM _tavro_connector_runs WHERE dry_run=0 ORDER BY id"),
              "b default b c default");
}

TEST_F(Schedules, PauseWhenNoConnectionIsLeft) {
    prepare("ctx.emit({id: 1})", kHourly);
    for (const char* connection : {"b", "c"}) connect(connection);
    const auto choose = [&](const Texts& connections) {
        schedule_set_connections(Caller::administrator(store), "crm", "items", connections);
    };
    const auto remove = [&](const char* connection) {
        connection_remove(state.providers.connectors.tokens, Caller::administrator(store), "crm", connection);
    };
    // The same text is expected as last_status and as paused_reason.
    const auto paused = json_text({false, kNoConnectionLeft, kNoConnectionLeft});
    choose({"b", "c"});
    enable();
    tick();
    // Removing b leaves c to run with, so the schedule stays on. Removing c as well pauses it at
    // once, without waiting for a tick.
    remove("b");
    EXPECT_EQ(outcome(), R"([true,"ok",null])");
    remove("c");
    EXPECT_EQ(outcome(), paused);
    EXPECT_THAT(call("workspace_health")["problems"].dump(), HasSubstr("schedule paused, crm.items: refused: none of"));
    // The connection default still exists but was never chosen here, so the schedule does not fall
    // back to it.
    EXPECT_EQ(error_of([&] { enable(); }), "the schedule has no connection to run with: choose its connections first");

    choose({"default"});
    enable();
    EXPECT_THAT(call("workspace_health")["problems"].dump(), testing::Not(HasSubstr("schedule paused")));
    // This is an empty list and not nullopt, so it means no connection at all. The due tick then
    // pauses the schedule and records no run, which is why the list below still ends with c.
    choose({});
    tick_when_due();
    EXPECT_EQ(outcome(), paused);
    EXPECT_EQ(rows("SELECT connection FROM _tavro_connector_runs WHERE dry_run=0 ORDER BY id"), "b c");
}

TEST_F(Schedules, PauseOnlyWhenEveryConnectionIsRefusedForGood) {
    // The script succeeds for a and throws for b and default. last_status names b, the first that
    // went wrong, and a failure of the script is no refusal, so the schedule stays on.
    prepare("if (ctx.connection !== 'a') throw 'down'", kHourly);
    for (const char* connection : {"a", "b"}) connect(connection);
    enable();
    tick();
    EXPECT_EQ(outcome(), R"([true,"b: failed",null])");

    // Without its secrets b is refused, but a still works, so the schedule has a reason to go on.
    execute("UPDATE _tavro_connector_secrets SET vals='{}' WHERE connection='b'");
    tick_when_due();
    EXPECT_THAT(outcome(), StartsWith(R"([true,"b: refused: missing secrets for connector 'crm')"));

    // Now a, b and default all lack their secrets. Only this pauses the schedule, and the refusal
    // becomes its paused_reason too.
    execute("UPDATE _tavro_connector_secrets SET vals='{}'");
    tick_when_due();
    EXPECT_THAT(outcome(), StartsWith(R"([false,"refused: default: missing secrets for connector 'crm')"));
    EXPECT_EQ(schedule()["paused_reason"], schedule()["last_status"]);
}

TEST_F(Schedules, PauseWhenThePersonsSignInIsLost) {
    define_signed_in("");
    dry_run();
    enable();
    // Drops the access token kept in memory. Otherwise the run could use it and would never ask
    // the token endpoint, whose answers this test is about.
    state.providers.connectors.tokens.forget({"default", "crm", "default"});
    provider.on("/token", Reply::status(503));
    tick();
    EXPECT_THAT(outcome(), StartsWith(R"([true,"default: refused: HTTP 503 from the token endpoint")"));

    // A 503 may pass, so the schedule stayed on above. A 400 refuses the refresh token itself, and
    // only a person can sign in again.
    provider.on("/token", Reply::status(400));
    tick_when_due();
    EXPECT_EQ(outcome().substr(0, 6), "[false");
    EXPECT_THAT(schedule()["paused_reason"].get<std::string>(),
                testing::EndsWith("stays unused until an administrator clicks “Connect” to sign in again in the "
                                  "console (the schedule then goes on by itself)"));
    EXPECT_THAT(call("workspace_health")["problems"].dump(), HasSubstr("schedule paused, crm.items: refused: default"));

    // The person who enabled it has read this version, and no later one.
    provider.on("/token", Reply::json({{"access_token", "a"}}));
    enter_secret();
    EXPECT_EQ(tick(), 1U);
    EXPECT_EQ(outcome(), R"([true,"ok",null])");
    // Writes a pause by refusal with SQL, like the one that a new secret has just ended. The
    // definition that follows raises the version, so the same secret now leaves the schedule off,
    // with the change as its reason.
    execute("UPDATE _tavro_connector_schedule SET enabled=0, pause='refused', paused_reason='r'");
    define("ctx.emit({id: 7})", kHourly);
    enter_secret();
    EXPECT_EQ(outcome(), json_text({false, "ok", kChanged}));
}

TEST_F(Schedules, StayOnWhenOnlyOurClockSaysThatTheSignInIsOver) {
    define_signed_in("ctx.emit({id: 1})");
    dry_run();
    enable();
    // Leaves an access token with a fixed end and no refresh token, so that nothing can renew it.
    const auto let_sign_in_end = [&](const char* end) {
        with_writer(store, "admin", [&](db::Connection& db) {
            connection_secrets_remove(db, "crm", "default", {kRefreshToken});
            connection_secrets_merge(db, "crm", "default", {{kAccessToken, "a"}, {kAccessEnd, end}});
        });
    };
    // The provider has refused nothing here: the end is only compared with the local clock. Such a
    // refusal leaves the schedule on, and once the end lies ahead it runs again with nobody
    // enabling it.
    let_sign_in_end("2020-01-31 09:30");
    tick_when_due();
    EXPECT_THAT(outcome(),
                testing::AllOf(StartsWith("[true,"), HasSubstr("not connected any more, since its sign-in")));
    let_sign_in_end("2999-01-31 09:30");
    tick_when_due();
    EXPECT_EQ(outcome(), R"([true,"ok",null])");
}

TEST_F(Schedules, ARefusedKeyIsToldAndAnotherOneRunsAtOnce) {
    const auto overview = [&] {
        const auto crm = connectors_overview(state.providers.connectors.tokens, Caller::administrator(store));
        return crm["connectors"][0];
    };
    const auto state_of = [&] { return overview()["connections"][0]["state"]; };
    provider.on("/items", Reply::json(json(R"([{"id":1}])")));
    prepare("ctx.emit(ctx.http.get('/items').json)", kHourly);
    EXPECT_EQ(state_of(), "untried");
    enable();
    tick();
    EXPECT_EQ(state_of(), "works");
    provider.on("/items", Reply::status(401));
    // A 401 shows in two places: as the state of the connection and as the cause sign_in of the
    // stream's run.
    tick_when_due();
    EXPECT_EQ(state_of(), "refused");
    EXPECT_EQ(overview()["connections"][0]["check"]["detail"], "HTTP 401: the key was refused");
    const auto run = overview()["stream_list"][0]["runs"][0];
    EXPECT_EQ(members(run, {"status", "cause", "running"}), R"(["failed","sign_in",false])");
    EXPECT_THAT(run["why"].get<std::string>(), StartsWith("HTTP 401"));
    EXPECT_TRUE(run["since"].is_string() && run["last_ok"].is_string());

    provider.on("/items", Reply::json(json(R"([{"id":1}])")));
    // The provider accepts requests again, but the schedule does not know this and its hour has
    // not passed.
    EXPECT_EQ(tick(), 0U);
    // The new key resets the state to untried, clears the reason of the old failure and makes the
    // run due, all before the provider is asked.
    enter_secret();
    EXPECT_EQ(state_of(), "untried") << "nobody has answered to the new key";
    EXPECT_EQ(overview()["stream_list"][0]["runs"][0]["why"], nullptr) << "no person can mend more";
    EXPECT_EQ(tick(), 1U);
    EXPECT_EQ(state_of(), "works");
    EXPECT_EQ(overview()["stream_list"][0]["runs"][0]["why"], nullptr);
}

TEST_F(Schedules, AnAccountThatIsAlwaysRefusedHasNoGoodLastRun) {
    const auto runs = [&] {
        const auto crm = connectors_overview(state.providers.connectors.tokens, Caller::administrator(store));
        return crm["connectors"][0]["stream_list"][0]["runs"];
    };
    // Health and the console's inventory must give the same status, so each reading compares the
    // two.
    const auto judged = [&] {
        const auto status = call("workspace_health")["connector_streams"][0]["last_status"];
        const auto inventory = console_inventory(Caller::administrator(store));
        EXPECT_EQ(inventory["connectors"][0]["streams"][0]["last_status"], status);
        return status;
    };
    prepare("ctx.emit({id: 1})", kHourly);
    connect("b");
    enable();
    tick();
    EXPECT_EQ(judged(), "ok");
    // From here on b is refused at each run while default succeeds. The overview keeps one entry
    // per connection, and the stream counts as failed as long as one of its accounts does.
    execute("UPDATE _tavro_connector_secrets SET vals='{}' WHERE connection='b'");
    tick_when_due();
    tick_when_due();
    EXPECT_EQ(members(runs()[0], {"connection", "status", "cause"}), R"(["b","failed","sign_in"])");
    EXPECT_THAT(runs()[0]["why"].get<std::string>(), StartsWith("missing secrets for connector 'crm'"));
    EXPECT_EQ(members(runs()[1], {"connection", "status", "why"}), R"(["default","ok",null])");
    EXPECT_EQ(judged(), "failed");
    EXPECT_EQ(run({{"connection", "default"}})["status"], "ok");
    EXPECT_EQ(judged(), "failed") << "a later good run of another account mends nothing";
    const auto problems = [&] { return call("workspace_health")["problems"].dump(); };
    EXPECT_THAT(problems(), HasSubstr("shows why: crm.items (connection b)"));

    const auto run_with = [&](const std::optional<Texts>& connections) {
        schedule_set_connections(Caller::administrator(store), "crm", "items", connections);
    };
    // With default as the only choice, the old failure of b no longer counts, neither in the runs
    // shown nor in the problems.
    run_with(Texts{"default"});
    EXPECT_EQ(runs().size(), 1U);
    EXPECT_EQ(judged(), "ok");
    EXPECT_THAT(problems(), Not(HasSubstr("crm.items")));
    run_with(std::nullopt);

    // Connecting b again gives it secrets, so its next run succeeds and the stream is ok.
    connect("b");
    tick_when_due();
    EXPECT_EQ(runs()[0]["status"], "ok");
    EXPECT_EQ(judged(), "ok");

    // This name sorts after default, so its refused run is the newest of the stream. Once the
    // schedule leaves the connection, the status must come from default and not simply from the
    // newest run.
    connect("last");
    execute("UPDATE _tavro_connector_secrets SET vals='{}' WHERE connection='last'");
    tick_when_due();
    EXPECT_EQ(judged(), "failed");
    run_with(Texts{"default"});
    EXPECT_EQ(judged(), "ok") << "the schedule has left the account that was refused last";
}

TEST_F(Schedules, OnlySilenceAndA5xxAreNoAnswer) {
    const auto last = [&] {
        const auto crm = connectors_overview(state.providers.connectors.tokens, Caller::administrator(store));
        return members(crm["connectors"][0]["stream_list"][0]["runs"][0], {"cause", "why"});
    };
    provider.on("/items", Reply::json(Json::array()));
    prepare(kPages);
    // Each expected text is the beginning of a JSON array, left open because only the start of the
    // reason is compared. The long answer is one byte over the limit of 8,000,000. It did arrive,
    // so its cause is null and not unanswered, just as with the 400.
    const std::pair<Reply, const char*> cases[] = {
        {Reply::drop(), R"(["unanswered","request failed)"},
        {Reply::status(503), R"(["unanswered","HTTP 503)"},
        {Reply::status(400), R"([null,"HTTP 400)"},
        {Reply::text(std::string(8'000'001, ' ')), R"([null,"the answer is longer than 8,000,000 bytes)"},
        {Reply::status(401), R"(["sign_in","HTTP 401)"},
    };
    for (const auto& [reply, expected] : cases) {
        provider.on("/items", reply);
        run();
        EXPECT_THAT(last(), StartsWith(expected));
    }
}

TEST_F(Schedules, ASessionThatABrowserSharesAgainStartsNoRun) {
    define("", kHourly, R"({"auth":{"kind":"session","secret":null,"cookies_secret":"jar"},"secrets":null})");
    // Enabled by SQL, as this definition had no dry run. With next_run 50 minutes ahead, only the
    // entered cookies can make it due.
    execute("UPDATE _tavro_connector_schedule SET enabled=1, next_run=datetime('now', '+50 minutes')");
    // The first cookies fill an empty jar and make the run due. The second ones replace cookies
    // that were there, as a browser does when it shares its session again, and leave next_run
    // alone.
    for (const auto& [cookies, due] : {std::pair{"a=1", "1"}, std::pair{"a=2", "0"}}) {
        with_writer(store, "ana", [&, cookies = cookies](db::Connection& db) {
            save_entered_secrets(db, load_connector(db, "crm"), "default", {{"jar", cookies}});
        });
        EXPECT_EQ(rows("SELECT next_run <= datetime('now') FROM _tavro_connector_schedule"), due) << cookies;
        execute("UPDATE _tavro_connector_schedule SET next_run=datetime('now', '+50 minutes')");
    }
}

TEST_F(Schedules, PauseAtOnceWhenTheSignInIsLostDuringARun) {
    define_signed_in("ctx.http.get('/items')");
    dry_run();
    enable();
    // The provider refuses the access token during the run, so a new one is asked for and the
    // token endpoint answers 400. The pause names that second answer and comes with the first run.
    provider.otherwise(Reply::status(401));
    provider.on("/token", Reply::status(400));
    tick();
    EXPECT_THAT(outcome(), StartsWith(R"([false,"refused: default: HTTP 400 from the token endpoint)"));
}

TEST_F(Schedules, HealthNamesWhatEndsBadlyAtEveryRun) {
    const auto problems = [&] { return call("workspace_health")["problems"].dump(); };
    // Two separate problems are expected: b fails outright, while c finishes without bringing
    // everything, since its record has no id.
    const auto named = testing::AllOf(
        HasSubstr("shows why: crm.items (connection b)"),
        testing::ContainsRegex("the last runs did not bring everything.*: crm.items \\(connection c\\)"));
    const auto unnamed = testing::Not(HasSubstr("(connection"));
    prepare("if (ctx.connection === 'b') throw 'down'; if (ctx.connection === 'c') ctx.emit({})", kHourly);
    for (const char* connection : {"a", "b", "c"}) connect(connection);
    enable();
    tick();
    // One bad run that has just happened is not reported yet.
    EXPECT_THAT(problems(), unnamed);
    // Two hours are more than the hourly period, so a single bad run that none has followed is
    // reported. The times are then moved back, to show that a second bad run in a row is enough by
    // itself.
    execute("UPDATE _tavro_connector_runs SET started=datetime(started, '-2 hours')");
    EXPECT_THAT(problems(), named) << "nothing has followed";
    execute("UPDATE _tavro_connector_runs SET started=datetime(started, '+2 hours')");
    tick_when_due();
    EXPECT_THAT(problems(), named);
    EXPECT_THAT(problems(), testing::Not(HasSubstr("(connection a)")));
    // A new definition starts afresh: the bad runs of the earlier version are no longer held
    // against the connections.
    define("", kHourly);
    EXPECT_THAT(problems(), unnamed);
}

TEST_F(Schedules, HealthNamesATableThatNothingEverFilled) {
    prepare("", kHourly);
    const auto stale = [&] { return call("workspace_health")["sealed_tables"]["stale_sealed_tables"].size(); };
    EXPECT_EQ(stale(), 0U);
    // Sealed three hours ago and never filled by a run, the table counts as stale.
    execute("UPDATE _tavro_tables SET sealed_at=datetime('now','-3 hours') WHERE name='items'");
    EXPECT_EQ(stale(), 1U);
    enable();
    // The script emits nothing, yet its good run is enough: an empty table is then the provider's
    // true answer.
    tick();
    EXPECT_EQ(stale(), 0U) << "the provider has no record";
}

TEST_F(Schedules, AStreamWithoutAScheduleWaitsForNobody) {
    const auto overview = [&] {
        const auto connectors = connectors_overview(state.providers.connectors.tokens, Caller::administrator(store));
        return connectors["connectors"][0]["stream_list"][0]["paused_reason"];
    };
    define("", kHourly);
    EXPECT_EQ(overview(), "it needs a clean dry run, and an administrator to enable it");
    prepare("", kHourly);
    enable();
    auto spec = call("connector_get", {{"name", "crm"}})["spec"];
    // Taking the schedule out of the spec differs from pausing it: the answer reports no pause,
    // and no reason is left that would ask for an administrator.
    spec["streams"][0]["schedule"] = nullptr;
    EXPECT_FALSE(call("connector_define", {{"name", "crm"}, {"spec", spec}}).contains("schedules_paused"));
    EXPECT_EQ(overview(), nullptr);
}

TEST_F(Schedules, AreShownToWhoeverSwitchesThemOn) {
    prepare("", kHourly);
    join_team("Locked", "boss");
    policy("p", "team", "Locked", R"({"tables":{}})");
    // The policy of boss lists no table, but the answer still has to contain the schedule that
    // boss has just switched on.
    const auto answer = schedule_set(Caller::administrator(store, "boss"), {"crm", "items", true, nullptr});
    EXPECT_EQ(answer["schedules"][0]["enabled"], true);
}

TEST_F(Schedules, StayOnAfterAFailureWhateverTheConnectionIsCalled) {
    prepare("throw 'down'", kHourly);
    // The status becomes "refused_orders: failed", which begins like the "refused: " of a real
    // refusal. Whether to pause must therefore not be read from the start of that text.
    connect("refused_orders");
    schedule_set_connections(Caller::administrator(store), "crm", "items", Texts{"refused_orders"});
    enable();
    tick();
    EXPECT_EQ(outcome(), R"([true,"refused_orders: failed",null])");
}

TEST_F(Schedules, StayOnAfterARefusalThatPasses) {
    prepare("", kHourly);
    enable();
    // A database error refuses the run before it starts. This may pass, unlike a missing secret,
    // so the schedule stays on although its only connection was refused.
    execute("DROP TABLE _tavro_columns");
    tick_when_due();
    EXPECT_THAT(outcome(), StartsWith(R"([true,"default: refused: database: )"));
}

TEST_F(Schedules, WaitForTheRunOfSomebodyElse) {
    provider.otherwise(Reply::text(""));
    // Only the first request gets no answer. It keeps the run started by hand busy, and the later
    // request of the schedule gets the empty text at once.
    provider.queue({Reply::silence()});
    prepare("ctx.http.get('/')", kHourly);
    enable();
    const auto job = start_run();
    provider.wait_for_requests(1);
    const auto due = start_tick();
    // After 200 milliseconds the scheduled job still waits for the other run of the stream.
    // Cancelling that run lets it go on and end well, instead of failing because the stream was
    // busy.
    EXPECT_EQ(due.at(0)->wait(std::chrono::milliseconds(200))["status"], "running");
    call("job_cancel", job);
    finish(due);
    EXPECT_EQ(outcome(), R"([true,"ok",null])");
}

TEST_F(Schedules, ARunThatWasCutShortIsSoonRepeated) {
    // Rounds to whole minutes, so the moments between the tick and the query do not matter.
    const auto minutes = [&] {
        return rows("SELECT round((unixepoch(next_run) - unixepoch()) / 60.0) FROM _tavro_connector_schedule");
    };
    prepare("const answer = ctx.http.get('/'); if (answer.status !== 200) throw new Error('HTTP ' + answer.status)",
            R"({"schedule":{"every_minutes":1440}})");
    enable();
    provider.otherwise(Reply::status(503));
    // With a period of a day, a run that got no proper answer is repeated after 1, 2 and then 4
    // minutes, the pause doubling with each failure in a row.
    for (const char* pause : {"1.0", "2.0", "4.0"}) {
        tick_when_due();
        EXPECT_EQ(minutes(), pause);
    }
    EXPECT_THAT(call("workspace_health")["problems"].dump(),
                HasSubstr("are repeated within 15 minutes: crm.items (default: failed)"));
    provider.otherwise(Reply::text(""));
    // A good run brings back the full period and ends the row of failures, so the stopped provider
    // below starts again at 1 minute.
    tick_when_due();
    EXPECT_EQ(minutes(), "1440.0");
    // A 404 is a definite answer, so the next try waits the whole 1440 minutes.
    provider.otherwise(Reply::status(404));
    tick_when_due();
    EXPECT_EQ(minutes(), "1440.0") << "another try would end alike";
    provider.stop();
    tick_when_due();
    EXPECT_EQ(minutes(), "1.0");

    // A process that ended during a run has recorded nothing of its end.
    take_due_schedules(store);
    execute(
        "UPDATE _tavro_connector_schedule SET next_run='2020-01-01', unfinished=0;"
        "UPDATE _tavro_connector_runs SET status='running'");
    // Taking a schedule plans its next run a full period ahead before any job has started. The
    // returned work is dropped here, as if the process had ended.
    EXPECT_EQ(take_due_schedules(store).size(), 1U);
    EXPECT_EQ(minutes(), "1440.0");
    // Opening the same workspace in a new server state acts as a restart: runs still marked
    // running are closed as interrupted, and the schedule is drawn forward to 1 minute.
    EXPECT_EQ(ServerState(settings, kMasterKey).registry.default_store().workspace(), "default");
    EXPECT_EQ(minutes(), "1.0");
    EXPECT_EQ(rows("SELECT DISTINCT status, error, cause FROM _tavro_connector_runs"),
              "failed,the server ended during this run,interrupted");
}

TEST_F(Schedules, ARunWhoseQueryMeetsPoliciesThatAreBeingCheckedIsSoonRepeated) {
    prepare("ctx.query('SELECT * FROM items')", R"({"schedule":{"every_minutes":1440}})");
    enable();
    join_team("Sales", "ana@example.com");
    policy("p", "team", "Sales", R"({"tables":{"items":{"columns":{"id":"allow"}}}})");
    // Marks the policies as still being checked. The query fails for now only, so the run is
    // repeated within two minutes and not after a day.
    execute("UPDATE _tavro_policy_versions SET checking=1");
    tick_when_due();
    EXPECT_EQ(rows("SELECT next_run < datetime('now','+2 minutes') FROM _tavro_connector_schedule"), "1");
}

TEST_F(Schedules, ARunPlannedByAClockThatStoodAheadIsDue) {
    prepare("", kHourly);
    enable();
    tick();
    // 50 minutes fit into the hourly period, so this plan is kept. Three years cannot come from a
    // period of 60 minutes, so the run counts as due, and it then sets a normal next_run.
    execute("UPDATE _tavro_connector_schedule SET next_run=datetime('now','+50 minutes')");
    EXPECT_EQ(tick(), 0U);
    execute("UPDATE _tavro_connector_schedule SET next_run=datetime('now','+3 years')");
    EXPECT_EQ(tick(), 1U);
    EXPECT_EQ(tick(), 0U);
}

TEST_F(Schedules, AWithdrawnGrantPausesAndOverwritesNothing) {
    pack_set(Caller::administrator(store), "anonymization", true, Texts{"fetch"});
    prepare("ctx.emit({id: 1, name: 'Ada'})",
            R"({"schedule":{"every_minutes":60},"transform":{"name":{"name":"anonymization.pseudonym"}}})");
    enable();
    tick();
    // Withdraws the grant that the stream's transform needs. The next run is refused before it
    // writes.
    pack_set(Caller::administrator(store), "anonymization", false, {});
    tick_when_due();
    EXPECT_THAT(outcome(), StartsWith(R"([false,"refused: default: stream 'items' transforms 'name')"));
    // count(name) skips nulls, so 1 shows that the stored name was not emptied.
    EXPECT_EQ(rows("SELECT count(name) FROM items"), "1");
}

TEST_F(Schedules, AJobRunsNoCodeThatNobodyEnabled) {
    Gate first;
    // Holds each answer until the gate opens, so the job stands still in its first connection, a,
    // while the connector is changed.
    provider.otherwise(Reply::text("").held_by(first));
    prepare("ctx.http.get('/')", kHourly);
    connect("a");
    enable();
    const auto jobs = start_tick();
    provider.wait_for_requests(1);
    // Replaces the code in the middle of the job. The run of a ends with the code that it began
    // with, and default, next in turn, must not run: neither the new version nor the rest of the
    // old one is enabled any more.
    prepare("ctx.emit({id: 'unapproved'})", kHourly);
    first.release();
    finish(jobs);
    EXPECT_EQ(rows("SELECT connection FROM _tavro_connector_runs WHERE dry_run=0 ORDER BY id"), "a");
    EXPECT_EQ(outcome(),
              R"([false,"ok","the dry run was clean: an administrator enables the schedule in the console"])");
}

TEST_F(Schedules, ATickThatFailsThrowsNothing) {
    // Without its table the tick cannot read any schedule. The error has to stay inside, and the
    // tick reports that it started no job.
    execute("DROP TABLE _tavro_connector_schedule");
    EXPECT_EQ(tick(), 0U);
}

}  // namespace
}  // namespace tavro::test
