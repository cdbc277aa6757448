/*
 * Tests how rows written through the agent's tools reach a provider, with a real server process on
 * one side and a scripted `Peer` on the other. A test enables a stream, scripts the provider's
 * answers, writes rows with SQL or an upsert, and polls until the table shows the outcome. The
 * provider and the data folder outlive a server process, so a test can stop or kill the server,
 * start it again and compare the requests of both runs.
 */
#include <gmock/gmock.h>
#include <signal.h>

#include <thread>

#include "support/peer.h"
#include "support/writeback_spec.h"

namespace tavro::test {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// The real program with its own loop, on data that outlives it.
struct WritebackServer : testing::Test {
    // Members are destroyed in reverse order, so the server is gone before the folder and the
    // provider that it uses.
    Peer provider;
    TempFolder data;
    std::optional<ServerProcess> server;

    void SetUp() override { start(); }

    // Also restarts: `emplace` destroys the previous process object before it starts another on
    // the same folder. The provider keeps its list of requests, so counts run on across restarts.
    void start() {
        server.emplace(Environment{{"TAVRO_DATA_DIR", data.path()},
                                   {"CORE_DEFAULT_RIGHTS", "read,write,schema,destructive,push"},
                                   {"TAVRO_ALLOW_LOCAL", "1"},
                                   {"TAVRO_WRITEBACK_TICK_MS", "20"},
                                   {"TAVRO_WRITEBACK_BACKOFF_S", "0"}});
        ASSERT_TRUE(server->healthy()) << server->output();
    }

    // Makes a new `Agent` for each call, because an `Agent` holds a reference to the server. A
    // refusal comes back as a JSON string, which tests compare directly.
    Json call(const std::string& tool, const Json& arguments) {
        return Agent(*server, "ana@example.com").call(tool, arguments);
    }
    Json sql(const std::string& text) { return call("sql_execute", {{"sql", text}}); }
    // Throws when the answer is no JSON, so a test that expects plain text uses `server->send`
    // instead.
    Json admin(const std::string& method, const std::string& path, const std::string& body = "") {
        return parse_json(server->send(method, path, kAdminToken, body).body).value();
    }

    // Takes two steps: the agent's request yields a dry run with a hash, and the administrator
    // approves by sending that hash back.
    void enable(const std::string& stream) {
        const auto answer = call("connector_write_request_enable", {{"connector", "crm"}, {"stream", stream}});
        ASSERT_EQ(member(answer, "requested"), true) << answer;
        const Json approval = {{"enabled", true}, {"hash", answer["dry_run"]["hash"]}};
        ASSERT_EQ(admin("PUT", "/admin/writeback/crm/" + stream, json_text(approval))["streams"][0]["write_back"],
                  "on");
    }
    void enable_items(const Json& changes = Json::object()) {
        auto spec = connector_spec(provider.url());
        spec["streams"][0] = writeback_stream_spec(changes);
        call("connector_define", {{"name", "crm"}, {"spec", spec}});
        enable("items");
    }

    // Stops the server while the provider's answer to the first request is held back.
    void stop_during_the_first_request(Gate& gate) {
        provider.wait_for_requests(1);
        // The loop after the signal asks for `/health` until that fails, which shows that the stop
        // has begun. With the gate released any earlier, the server could take up the next entry
        // before it noticed the signal.
        server->signal(SIGTERM);
        while (error_of([&] { server->send("GET", "/health", ""); }).empty()) std::this_thread::yield();
        gate.release();
        EXPECT_EQ(server->wait(), 0);
        EXPECT_EQ(provider.requests().size(), 1U);
    }

    // The rows of the query once they are the expected ones, or after 30 seconds.
    void expect_soon(const std::string& query, const std::string& expected) {
        // Compares JSON text, so the order of rows and the type of each value count: "51" is not
        // 51.
        const auto rows = [&] { return json_text(member(call("sql_query", {{"sql", query}}), "rows")); };
        const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(30);
        while (rows() != expected && std::chrono::steady_clock::now() < deadline)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        ASSERT_EQ(rows(), expected) << admin("GET", "/admin/writeback")["outbox"];
    }
};

TEST_F(WritebackServer, TheTemplateCreatesAndUpdatesAContact) {
    auto spec = call("connector_scaffold", {{"template", "hubspot_contacts"}})["connector_spec"];
    spec["base_url"] = provider.url();
    call("connector_define", {{"name", "crm"}, {"spec", spec}});
    admin("PUT", "/admin/connectors/crm/secrets", R"({"values":{"token":"the-token"}})");
    enable("contacts");
    EXPECT_TRUE(provider.requests().empty());

    const std::string contacts = "/crm/v3/objects/contacts";
    Json contact = {{"id", "51"}, {"createdAt", "2026-01-02T03:04:05Z"}, {"updatedAt", "2026-01-02T03:04:05Z"}};
    // Plays a provider with a memory: whatever is not a GET is merged into the closure's own
    // contact, and the answer is the contact as it then stands.
    const auto keep_contact = [contact](const KeptRequest& request) mutable {
        if (request.method != "GET") test::merge(contact, request.json());
        // Access alone inserts the member as null if it is absent, so the answer names a property
        // that was never set.
        contact["properties"]["lastname"];
        return Reply::json(contact);
    };
    // The search finds nobody, so the first upsert, which has no id, must create a contact.
    provider.on(contacts + "/search", Reply::json({{"results", Json::array()}}));
    provider.otherwise(keep_contact);
    const auto upsert = [&](const Json& row) {
        call("table_upsert", {{"table", "hubspot_contacts"}, {"key_columns", {"id"}}, {"rows", Json::array({row})}});
    };
    const std::string query = "SELECT id, firstname, _sync_state FROM hubspot_contacts";
    upsert({{"email", "ada@example.com"}, {"firstname", "Ada"}});
    expect_soon(query, R"([["51","Ada","synced"]])");
    upsert({{"id", 51}, {"firstname", "Adah"}});
    expect_soon(query, R"([["51","Adah","synced"]])");

    std::vector<std::string> seen;
    for (const auto& request : provider.requests()) {
        EXPECT_EQ(request.header("authorization"), "Bearer the-token");
        seen.push_back(request.method + " " + request.path.substr(contacts.size()));
    }
    // The first upsert searches and then creates, the second reads contact 51 and then patches it.
    // "POST " ends in a space because the path is the collection itself.
    EXPECT_THAT(seen, testing::ElementsAre("POST /search", "POST ", "GET /51", "PATCH /51"));
    EXPECT_EQ(provider.requests().back().body, R"({"properties":{"firstname":"Adah"}})");

    // From here the search finds contact 51. The new row takes on that id and shows the provider's
    // "Adah" in place of the "Ada B." that was written, and `_sync_error` tells of the difference
    // although the state is synced.
    provider.on(contacts + "/search",
                Reply::json(parse_json(R"({"results":[{"id":"51","updatedAt":"2026-01-02T03:04:05Z",
                    "properties":{"email":"ada@example.com","firstname":"Adah","lastname":null}}]})")
                                .value()));
    upsert({{"email", "ada@example.com"}, {"firstname", "Ada B."}});
    expect_soon("SELECT id, firstname, _sync_state, _sync_error FROM hubspot_contacts",
                R"([["51","Adah","synced","the provider has another value than was sent of firstname, )"
                R"(which the row shows"]])");
}

TEST_F(WritebackServer, EveryRepeatedRequestIsASendOfTheOutbox) {
    enable_items();
    // Ada takes the first answer. Bo meets a dropped connection, then a 503, then success, which
    // makes three attempts.
    provider.queue("/new", {Reply::json({{"id", "a"}}), Reply::drop(), Reply::status(503), Reply::json({{"id", "b"}})});
    sql("INSERT INTO items(name) VALUES('Ada'),('Bo')");
    expect_soon("SELECT id FROM items WHERE _sync_state='synced' ORDER BY id", R"([["a"],["b"]])");
    EXPECT_EQ(call("outbox_list", Json::object())["entries"][0]["attempts"], 3);
    // One request for Ada and three for Bo: a repeat below the outbox, unseen in `attempts`, would
    // raise this number.
    EXPECT_EQ(provider.requests("/new").size(), 4U);
}

TEST_F(WritebackServer, ARowThatIsBeingSentIsLeftAloneAndOthersAreWritten) {
    enable_items();
    Gate gate;
    // The held answer keeps the first entry in sending while the test tries to change and cancel
    // it.
    provider.queue("/new", {Reply::json({{"id", "a"}}).held_by(gate), Reply::json({{"id", "b"}})});
    sql("INSERT INTO items(name) VALUES('Ada')");
    provider.wait_for_requests(1);
    EXPECT_THAT(sql("UPDATE items SET size=1").dump(), HasSubstr("is being sent to the provider right now"));
    EXPECT_EQ(call("outbox_cancel", {{"outbox_id", 1}}),
              "entry 1 is 'sending': only a waiting or failed entry is cancelled");
    EXPECT_EQ(sql("INSERT INTO items(name) VALUES('Bo')")["pending"], true);
    gate.release();
    // Ada's size is still null, so the refused UPDATE left no trace.
    expect_soon("SELECT id, size FROM items ORDER BY id", R"([["a",null],["b",null]])");
}

TEST_F(WritebackServer, AStopFinishesTheEntryInHandAndARestartSendsTheRest) {
    enable_items();
    Gate gate;
    provider.queue("/new", {Reply::json({{"id", "a"}}).held_by(gate), Reply::json({{"id", "b"}})});
    sql("INSERT INTO items(name) VALUES('Ada'),('Bo')");
    stop_during_the_first_request(gate);

    start();
    expect_soon("SELECT id, name FROM items ORDER BY id", R"([["a","Ada"],["b","Bo"]])");
    // Two requests over both runs: the result for Ada was saved before the exit, so the restart
    // sends Bo alone.
    EXPECT_EQ(provider.requests().size(), 2U);
}

TEST_F(WritebackServer, AStopLetsAHandlerBeginNoFurtherCall) {
    // It takes any answer for a success, so it must not go on without its second call.
    enable_items({{"write",
                   {{"create",
                     "function run(ctx) { const made = ctx.http.post('/new', {}).json;"
                     " ctx.http.post('/label', {}); ctx.emit(made) }"}}}});
    Gate gate;
    provider.on("/new", Reply::json({{"id", "a"}}).held_by(gate));
    provider.on("/label", Reply::json(Json::object()));
    sql("INSERT INTO items(name) VALUES('Ada')");
    stop_during_the_first_request(gate);

    start();
    expect_soon("SELECT id, _sync_state, _sync_error FROM items", R"([["a","synced",null]])");
    const auto sent = provider.requests();
    // One `/new` before the stop, then `/new` and `/label` after the restart, as the handler runs
    // again from its beginning. The repeated `/new` carries the same key, by which a provider can
    // recognise it.
    ASSERT_EQ(sent.size(), 3U);
    EXPECT_EQ(sent[1].header("idempotency-key"), sent[0].header("idempotency-key"));
    EXPECT_EQ(sent[2].path, "/label");
    // The run that the stop interrupted is not counted as an attempt.
    EXPECT_EQ(call("outbox_list", Json::object())["entries"][0]["attempts"], 1);
}

TEST_F(WritebackServer, AStopCutsOffACallThatOnlyReads) {
    enable_items({{"write",
                   {{"create",
                     "function run(ctx) { const made = ctx.http.get('/label').json;"
                     " ctx.emit(made || ctx.http.post('/new', {}).json) }"}}}});
    // The first GET is never answered. After the restart it gets an empty text, which yields no
    // record, so the handler goes on to its POST.
    provider.queue("/label", {Reply::silence(), Reply::text("")});
    provider.on("/new", Reply::json({{"id", "a"}}));
    sql("INSERT INTO items(name) VALUES('Ada')");
    provider.wait_for_requests(1);
    const auto asked = std::chrono::steady_clock::now();
    server->signal(SIGTERM);
    EXPECT_EQ(server->wait(), 0);
    // The stop must not wait for an answer that never comes. A read can be abandoned because
    // repeating it creates nothing.
    EXPECT_LT(std::chrono::steady_clock::now() - asked, std::chrono::seconds(15));
    EXPECT_EQ(provider.requests().size(), 1U);

    start();
    expect_soon("SELECT id, _sync_state, _sync_error FROM items", R"([["a","synced",null]])");
    EXPECT_EQ(call("outbox_list", Json::object())["entries"][0]["attempts"], 1);
}

TEST_F(WritebackServer, ASendThatACrashCutOffIsRepeatedWithItsKey) {
    enable_items();
    provider.queue("/new", {Reply::silence(), Reply::status(422)});
    sql("INSERT INTO items(name) VALUES('Ada')");
    provider.wait_for_requests(1);
    // SIGKILL can't be handled, so the process has no chance to record how the send ended.
    server->signal(SIGKILL);
    server->wait();
    {
        Store store(data.path(), "default", kMasterKey);
        with_writer(store, "system", [](db::Connection& db) {
            // Dates the send back, so that the test need not wait until the restarted server takes
            // it up again.
            db.run("UPDATE _tavro_outbox SET sent_at=datetime('now','-91 seconds')");
        });
    }
    start();
    expect_soon("SELECT _sync_state FROM items", R"([["failed"]])");
    const auto requests = provider.requests();
    EXPECT_THAT(requests.at(0).header("idempotency-key"), testing::MatchesRegex("tavro-[0-9a-f]{32}"));
    EXPECT_EQ(requests.at(1).header("idempotency-key"), requests.at(0).header("idempotency-key"));
    // The 422 answers the second request alone. The first stayed unanswered and may have created a
    // record, so the cancellation has to say so.
    EXPECT_THAT(call("outbox_cancel", {{"outbox_id", 1}})["row"].dump(),
                HasSubstr("nobody knows whether the provider created the record"));
}

TEST_F(WritebackServer, AnUpdateKeepsWhatAPersonApproved) {
    enable_items();
    server->signal(SIGTERM);
    server->wait();
    {
        Store store(data.path(), "default", kMasterKey);
        with_writer(store, "system", [](db::Connection& db) {
            // Edited while no server runs. The three hashes agree with each other, but not with
            // what `enable` stored, and the approval must still hold after the start.
            db.run("UPDATE _tavro_writeback SET hash='earlier', approved_hash='earlier', dry_hash='earlier'");
        });
    }
    start();
    provider.on("/new", Reply::json({{"id", "a"}}));
    sql("INSERT INTO items(name) VALUES('Ada')");
    expect_soon("SELECT id FROM items", R"([["a"]])");
}

TEST_F(WritebackServer, TheRoutesNameWhoDecided) {
    enable_items();
    // The refusal brings the entry to failed, a state in which it can be cancelled below.
    provider.on("/new", Reply::status(400));
    sql("INSERT INTO items(name) VALUES('Ada')");
    expect_soon("SELECT _sync_state FROM items", R"([["failed"]])");

    const auto as_ana = [&](const std::string& method, const std::string& path) {
        // The body claims another name, but the person in the header is the one recorded.
        return server->send(method, path, kServiceToken, R"({"enabled":true,"by":"somebody else"})",
                            {{"x-tavro-person", "ana@example.com"}, {"x-tavro-workspace", "default"}});
    };
    EXPECT_THAT(as_ana("PUT", "/admin/writeback/crm/items").body, HasSubstr(R"("enabled_by":"ana@example.com")"));
    EXPECT_EQ(admin("POST", "/admin/outbox/1/drop", "{}")["error"],
              "action 'drop' unknown: retry | keep_mine | take_theirs | cancel");
    // -7 is a well-formed number without an entry, whereas `1x` below is refused as a URL.
    EXPECT_EQ(admin("POST", "/admin/outbox/-7/retry", "{}")["error"], "no outbox entry -7");
    const auto malformed = server->send("POST", "/admin/outbox/1x/retry", "", "{}");
    EXPECT_EQ(malformed.status, 400);
    EXPECT_THAT(malformed.body, StartsWith("Invalid URL: "));
    EXPECT_EQ(as_ana("POST", "/admin/outbox/1/cancel").status, 200);
    const auto entry = admin("GET", "/admin/writeback")["outbox"][0];
    EXPECT_THAT(entry["error"].dump(), HasSubstr(" | cancelled by ana@example.com"));
    EXPECT_EQ(json_text(entry["yours"]), R"({"name":"Ada"})");
    // The number 1 does not pass for `true`: the stream is paused.
    EXPECT_EQ(admin("PUT", "/admin/writeback/crm/items", R"({"enabled":1})")["streams"][0]["paused_reason"],
              "paused by a person");
}

}  // namespace
}  // namespace tavro::test
