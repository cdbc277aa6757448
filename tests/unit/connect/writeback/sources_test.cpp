#include <fmt/format.h>

#include <future>
#include <optional>
#include <thread>

#include "connections/connection_changes.h"
#include "connections/made_for.h"
#include "support/eventually.h"
#include "writeback_space.h"

namespace tavro::test {
namespace {

// A sandbox and a production server have records with the same IDs.
struct Sources : WritebackSpace {
    Peer production;

    static constexpr const char* kThere =
        R"([{"id":"a","name":"Real Ada","size":10,"open":true},{"id":"b","name":"Real Bo","size":20}])";

    void SetUp() override {
        start();
        for (auto* server : {&provider, &production}) {
            server->on("/items/a", take_changes);
            server->on("/items/b", take_changes);
            server->on("/new", take_new_record);
        }
    }

    static Reply take_new_record(const KeptRequest& request) {
        Json record = request.json().at("row");
        record["id"] = "c";
        return Reply::json(record);
    }
    // Two edits and a new row, which wait because nothing answers at the sandbox.
    void edit_while_sandbox_is_down() {
        for (const char* path : {"/items/a", "/items/b", "/new"}) provider.on(path, Reply::status(503));
        upsert(R"([{"id":"a","name":"Test"},{"id":"b","size":2},{"name":"Cy","size":3}])");
        tick();
        ASSERT_EQ(entries(), "queued queued queued");
        provider.forget_requests();
    }
    void enter_key(const char* key) {
        connector_secrets_set(state.providers.connectors.tokens, Caller::administrator(store), "crm", "default",
                              {{"token", key}});
    }
    void move_to_production(const Json& stream = Json::object()) {
        define_stream(stream, fmt::format(R"({{"base_url":"{}"}})", production.url()));
        enter_key("key of production");
        enable();
        production.forget_requests();
    }
    void read_production(const char* records = kThere) {
        production.on("/items", Reply::json(json(records)));
        dry_run();
        ASSERT_EQ(member(run(), "status"), "ok");
        production.forget_requests();
    }
    void send_all() {
        execute("UPDATE _tavro_outbox SET next_at=datetime('now') WHERE status='queued'");
        tick();
    }
    std::string decide(std::string_view action) {
        std::string answer;
        const auto refusal = error_of([&] {
            answer = json_text(decide_changes(Caller::administrator(store, "boss"), "crm", "default", action));
        });
        return answer + refusal;
    }
    // What has reached a server: the method, the path and the changed or new values.
    static std::string writes(const Peer& server) {
        std::string text;
        for (const auto& request : server.requests())
            if (request.method != "GET")
                text += fmt::format("{}{} ", request.path,
                                    json_text(request.json().value("changes", request.json()["row"])));
        return text;
    }
    std::string items() { return rows("SELECT id, name, size, _sync_state FROM items ORDER BY id NULLS LAST"); }
};

constexpr const char* kAllThree = R"(/items/a{"name":"Test"} /items/b{"size":2} /new{"name":"Cy","size":3} )";

TEST_F(Sources, ChangesForTheSandboxReachProductionOnlyWhenAPersonSaysSo) {
    edit_while_sandbox_is_down();
    move_to_production();
    for (int i = 0; i < 2; ++i) send_all();
    EXPECT_EQ(writes(production), "");
    EXPECT_EQ(entries("status, error_kind"), "failed,other_source failed,other_source failed,other_source");
    EXPECT_EQ(items(), "a,Ada,1,synced b,Bo,null,synced null,Cy,3,pending_create");
    EXPECT_THAT(row_a("_sync_error"), StartsWith("a change of this row was set aside when its connection moved from "));
    EXPECT_THAT(
        json_text(call("workspace_health")["problems"]),
        HasSubstr(fmt::format("set aside when its connection moved from {} to {}", provider.url(), production.url())));
    for (const char* tool : {"outbox_retry", "outbox_cancel"})
        EXPECT_THAT(on_entry(tool, 1).dump(), HasSubstr("a person decides in the console"));
    EXPECT_THAT(resolve(1, "retry"), HasSubstr("a person decides in the console"));

    EXPECT_EQ(decide("send"), R"({"decided":3,"left":0,"reason":null})");
    for (int i = 0; i < 2; ++i) send_all();
    EXPECT_EQ(writes(production), kAllThree);
    EXPECT_EQ(writes(provider), "");
    EXPECT_EQ(entries(), "done done done");
}

TEST_F(Sources, AnotherKeyMayBeAnotherAccount) {
    edit_while_sandbox_is_down();
    for (const char* path : {"/items/a", "/items/b"}) provider.on(path, take_changes);
    provider.on("/new", take_new_record);
    enter_key("key of another account");
    send_all();
    EXPECT_EQ(writes(provider), "");
    EXPECT_EQ(decide("cancel"), R"({"decided":3,"left":0,"reason":null})");
    send_all();
    EXPECT_EQ(writes(provider), "");
    EXPECT_EQ(entries(), "cancelled cancelled cancelled");
    EXPECT_EQ(items(), "a,Ada,1,synced b,Bo,null,synced");
    EXPECT_EQ(row_a("_sync_error"), "null");
}

// Otherwise it would create the record twice.
TEST_F(Sources, ANewKeyOfTheSameAccountRepeatsATryWhoseAnswerWasLost) {
    provider.queue("/new", {Reply::drop()});
    upsert(R"([{"name":"Cy","size":3}])");
    tick();
    enter_key("renewed key");
    decide("send");
    tick();
    const auto tries = provider.requests("/new");
    ASSERT_EQ(tries.size(), 2U);
    EXPECT_EQ(tries[0].header("idempotency-key"), tries[1].header("idempotency-key"));
}

TEST_F(Sources, ARenewedPasswordIsOfTheSameAccount) {
    provider.on("/login", Reply::json({{"token", "t"}}));
    define_stream(Json::object(), json_text({{"auth",
                                              {{"kind", "login_exchange"},
                                               {"secret", nullptr},
                                               {"login_url", provider.url("/login")},
                                               {"token_path", "token"},
                                               {"user_secret", "user"},
                                               {"password_secret", "token"},
                                               {"body", {{"user", "{login}"}, {"password", "{password}"}}}}},
                                             {"secrets", {{{"name", "user"}}, {{"name", "token"}}}}}));
    const auto enter = [&](const Json& secrets) {
        connector_secrets_set(state.providers.connectors.tokens, Caller::administrator(store), "crm", "default",
                              secrets);
    };
    enter({{"user", "ana"}, {"token", "first"}});
    load(kRecords);
    enable();
    upsert(R"([{"id":"a","size":2}])");
    enter({{"token", "second"}});
    tick();
    EXPECT_EQ(entries(), "done");
    upsert(R"([{"id":"a","size":3}])");
    enter({{"user", "ben"}});
    tick();
    EXPECT_EQ(entries("status, error_kind"), "done,null failed,other_source");
}

TEST_F(Sources, ChangesOfAnEarlierBuildWereMadeForTheServerOfTheirTime) {
    edit_while_sandbox_is_down();
    execute("UPDATE _tavro_outbox SET made_for=NULL");
    set_aside_changes_for_others(store);
    move_to_production();
    send_all();
    EXPECT_EQ(writes(production), "");
}

TEST_F(Sources, ARunBringsTodaysRecordsWhateverWaits) {
    edit_while_sandbox_is_down();
    move_to_production();
    read_production();
    EXPECT_EQ(items(), "a,Real Ada,10,synced b,Real Bo,20,synced null,Cy,3,pending_create");
    decide("send");
    EXPECT_EQ(items(), "a,Test,10,pending_update b,Real Bo,2,pending_update null,Cy,3,pending_create");
    send_all();
    EXPECT_EQ(writes(production), kAllThree);
}

TEST_F(Sources, AnAnswerThatComesAfterTheMoveSaysNothingOfTodaysRecord) {
    const Json stream = json(R"({"mapping":{"at":"at"},"updated_at":"at"})");
    start(stream);
    Gate gate;
    provider.on("/items/a", record(R"({"id":"a","name":"Test","size":1,"open":true,"at":"2026-02-01"})").held_by(gate));
    const auto* there = R"([{"id":"a","name":"Real Ada","size":10,"at":"2026-01-01"}])";
    upsert(R"([{"id":"a","name":"Test"}])");
    {
        const std::jthread sender([&] { tick(); });
        provider.wait_for_requests(1, "/items/a");
        move_to_production(stream);
        read_production(there);
        gate.release();
    }
    EXPECT_EQ(entries(), "done");
    execute("UPDATE _tavro_versions SET at=datetime(at,'-6 minutes')");
    read_production(there);
    EXPECT_EQ(row_a("name, size, _sync_state"), "Real Ada,10,synced");
    EXPECT_EQ(writes(production), "");
}

// The connection moves while the answer waits for the writer.
TEST_F(Sources, AnAnswerIsStoredForWhereTheConnectionLeadsThen) {
    Gate gate;
    provider.on("/items/a", record(R"({"id":"a","name":"Test","size":1,"open":true})").held_by(gate));
    upsert(R"([{"id":"a","name":"Test"}])");
    const auto sender = std::async(std::launch::async, [&] { tick(); });
    provider.wait_for_requests(1, "/items/a");
    std::optional<WriterLock> writer(std::in_place, store, "ana@example.com");
    gate.release();
    EXPECT_TRUE(eventually([&] { return writer->wanted(); }));
    connection_secrets_merge(writer->db(), "crm", "default", {{"token", "key of another account"}});
    writer.reset();
    sender.wait();
    EXPECT_THAT(entries("status, error"), HasSubstr("its connection has left them"));
}

TEST_F(Sources, AnotherAccountEndsASendBetweenItsSteps) {
    start({{"write", {{"fetch", fetch_code()}}}});
    Gate gate;
    provider.on("/current/a", record(R"({"id":"a","name":"Ada","size":1,"open":true})").held_by(gate));
    upsert(R"([{"id":"a","name":"Test"}])");
    const auto sender = std::async(std::launch::async, [&] { tick(); });
    provider.wait_for_requests(1, "/current/a");
    enter_key("key of another account");
    gate.release();
    sender.wait();
    EXPECT_EQ(writes(provider), "");
    EXPECT_EQ(entries("status, error_kind"), "failed,other_source");
}

TEST_F(Sources, AnEditOfSuchARowIsForTodaysServer) {
    edit_while_sandbox_is_down();
    move_to_production();
    read_production();
    upsert(R"([{"id":"a","name":"Ada Real","size":11}])");
    sql("UPDATE items SET size=4 WHERE _sync_state='pending_create'");
    tick();
    EXPECT_EQ(writes(production), R"(/items/a{"name":"Ada Real","size":11} )");
    upsert(R"([{"id":"a","size":12}])");
    EXPECT_EQ(decide("send"), R"({"decided":2,"left":1,"reason":"another change of the record has to be sent first"})");
    send_all();
    EXPECT_EQ(items(), "a,Ada Real,12,synced b,Real Bo,2,synced c,Cy,4,synced");
    // The later value stays, so nothing is left to send.
    EXPECT_EQ(decide("send"), R"({"decided":1,"left":0,"reason":null})");
    send_all();
    EXPECT_EQ(items(), "a,Ada Real,12,synced b,Real Bo,2,synced c,Cy,4,synced");
    EXPECT_EQ(entries("status"), "cancelled done done done done");
}

TEST_F(Sources, ChangesGoOnWhenTheirConnectionLeadsBackToTheirServer) {
    edit_while_sandbox_is_down();
    move_to_production();
    read_production();
    upsert(R"([{"id":"a","name":"Ada Real"}])");
    for (const char* path : {"/items/a", "/items/b"}) provider.on(path, take_changes);
    provider.on("/new", take_new_record);
    define_stream();
    enter_key(kToken);
    enable();
    send_all();
    EXPECT_EQ(writes(provider), kAllThree);
    EXPECT_EQ(writes(production), "");
    EXPECT_EQ(entries("status, error_kind"), "done,null done,null done,null failed,other_source");
}

// Whoever edits the new row while the connection leads elsewhere does not mean it for the first server.
TEST_F(Sources, ANewRowThatWasEditedMeanwhileWaitsForAPerson) {
    edit_while_sandbox_is_down();
    enter_key("key of another account");
    sql("UPDATE items SET size=4 WHERE _sync_state='pending_create'");
    enter_key(kToken);
    EXPECT_EQ(entries("status, error_kind"), "queued,null queued,null failed,other_source");
}

TEST_F(Sources, AConflictIsStillOneAfterTheWayBack) {
    upsert(R"([{"id":"a","name":"Ida"}])");
    load(R"([{"id":"a","name":"Eda","size":1,"open":true},{"id":"b","name":"Bo"}])");
    const auto conflict = entries("status, error_kind, error, payload");
    ASSERT_THAT(conflict, StartsWith("failed,conflict,"));
    enter_key("a wrong key");
    EXPECT_EQ(row_a("name, _sync_state"), "Ada,synced");
    enter_key(kToken);
    EXPECT_EQ(entries("status, error_kind, error, payload"), conflict);
    EXPECT_EQ(row_a("name, _sync_state"), "Ida,conflict");
}

TEST_F(Sources, WhatHasNoRecordThereStaysAndSaysSo) {
    edit_while_sandbox_is_down();
    move_to_production();
    for (int i = 0; i < 2; ++i) read_production(R"([{"id":"a","name":"Real Ada","size":10}])");
    EXPECT_EQ(decide("send"), R"({"decided":2,"left":1,"reason":"there is no such record now"})");
    send_all();
    EXPECT_THAT(entries("status, error"), HasSubstr("not sent: there is no such record now"));
    EXPECT_EQ(writes(production), R"(/items/a{"name":"Test"} /new{"name":"Cy","size":3} )");
}

}  // namespace
}  // namespace tavro::test
