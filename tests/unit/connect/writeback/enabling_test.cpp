/*
 * Checks how write-back for a stream gets switched on and what switches it off again. A request
 * makes a dry run and stores its report with a hash of the version it tried; approving that hash
 * moves the state from `requested` to `on`, while a dry run that fails, or a change to what would
 * be sent, leaves it `off`. The usual order is to define the stream, connect, request and approve,
 * and then to read `_tavro_writeback` or the overview. The last tests cover a definition that
 * fails halfway and writes that lack the approval or the right.
 */
#include <fmt/format.h>

#include "connectors/write_approvals.h"
#include "writeback/status.h"
#include "writeback_space.h"

namespace tavro::test {
namespace {

// Matched with StartsWith, as the refusal may go on after these words.
constexpr const char* kNoCleanDryRun = "no clean dry run of this version of the write handler of crm.items";

// Reads the state straight from the table, so a test sees what was stored and not just what a call
// answered. The result is empty when the query finds nothing, which one case below relies on.
struct WritebackEnabling : WritebackSpace {
    std::string state() { return rows("SELECT state FROM _tavro_writeback"); }
    // Wraps the body in `run(ctx)` and sets it as the handler for `create` alone, so the body must
    // be complete JavaScript statements that use `ctx`.
    static Json create(const std::string& body) {
        return {{"write", {{"create", "function run(ctx) {" + body + "}"}}}};
    }
};

TEST_F(WritebackEnabling, ADryRunShowsTheRequestsAndSendsNone) {
    // With OAuth 2 any other use of the connection would begin with a request for a token.
    define_stream(json(R"({"write":{"mapping":{"id":"data.ids.0","name":"name"}}})"),
                  json_text({{"auth",
                              {{"kind", "oauth2"},
                               {"secret", nullptr},
                               {"grant", "client_credentials"},
                               {"token_url", provider.url("/token")},
                               {"client_id_secret", "token"},
                               {"client_secret_secret", "token"}}}}));
    EXPECT_THAT(request().dump(), HasSubstr("missing secrets for connector 'crm'"));
    connect();
    // `other` is no column of the stream and must be missing from the handler's input, while
    // `size` and `open`, which are not given here, appear there with sample values.
    const auto answer = request({{"name", "Eva"}, {"other", 1}});
    ASSERT_EQ(members(answer, {"requested", "enabled"}), "[true,false]") << answer;
    const std::string input =
        R"({"op":"update","connection":"default","id":"dry-run-id","row":{"name":"Eva","size":1,"open":true},)"
        R"("changes":{"name":"Eva"},"old":{"name":null},"base":{"source_updated_at":null,"hash":null}})";
    // The whole report is compared as text, so the order of its keys counts too. The mapping reads
    // the ID from `data.ids.0`, and `answer_mapped` shows that the simulated answer has a value at
    // that path but none for `name`.
    EXPECT_EQ(json_text(answer["dry_run"]["ops"]["update"]),
              R"({"ok":true,"input":)" + input +
                  R"(,"requests":[{"method":"PATCH","path":"/items/dry-run-id","query":null,"body":)" + input +
                  R"(,"idempotency_header":["Idempotency-Key","dry-run-idempotency-key"]}],)"
                  R"("answer_mapped":{"id":"dry-run","name":null},"error":null,"log":[]})");
    // Counts connections and not just requests for items, so a request for a token would fail this
    // as well.
    EXPECT_EQ(provider.connections(), 0U);
    EXPECT_EQ(state(), "requested");

    const auto shown = writeback_overview({store, full_person()})["streams"][0];
    EXPECT_EQ(shown["dry_run"], answer["dry_run"]);
    EXPECT_EQ(members(shown, {"table", "write_back", "dry_run_current", "writable_columns", "people_with_push"}),
              R"(["items","requested",true,["name","size","open"],["ana@example.com"]])");
}

TEST_F(WritebackEnabling, ADryRunNamesTheDefaultConnectionThatItUses) {
    define_stream();
    connect("eu");
    connect("us");
    // Two connections exist by now, so the dry run has to find the marked one. The name must agree
    // in the report and in the input that the handler gets.
    execute("INSERT INTO _tavro_connections(connector,connection,label,is_default) VALUES('crm','us','us',1)");
    const auto report = request()["dry_run"];
    EXPECT_EQ(report["connection"], "us");
    EXPECT_EQ(report["ops"]["create"]["input"]["connection"], "us");
}

TEST_F(WritebackEnabling, TheOverviewShowsWhatWasSentHoweverMuchWaits) {
    start();
    upsert(R"([{"name":"Cy"}])");
    // Makes 70 copies of entry 1 for each of three statuses, 210 in all. The error is put in as an
    // SQL literal, which is why 'no' brings its own quotes and NULL has none.
    for (const auto& [status, error] : {std::pair("done", "NULL"), {"queued", "NULL"}, {"failed", "'no'"}})
        execute(fmt::format(
            "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<70) "
            "INSERT INTO _tavro_outbox(table_name,connector,stream,op,row_key,payload,idempotency_key,status,error) "
            "SELECT table_name, connector, stream, op, row_key, payload, i, '{}', {} "
            "FROM _tavro_outbox, n WHERE id=1",
            status, error));
    // Entry 1 becomes the newest of the sent ones and entry 2, the first `done` copy, the newest
    // of the queued ones. That makes 70 done, 71 queued and 70 failed; a list ordered by ID alone
    // would put both in the wrong place.
    execute("UPDATE _tavro_outbox SET status='done', next_at=datetime('now','+1 second') WHERE id=1");
    execute("UPDATE _tavro_outbox SET status='queued', next_at=datetime('now','+1 second') WHERE id=2");
    std::map<std::string, int> shown;
    const auto outbox = writeback_overview({store, full_person()})["outbox"];
    for (const auto& entry : outbox) ++shown[entry["status"].get<std::string>()];
    // Failed entries are shown in full, the other two statuses up to 60 each. The order is failed
    // at 0 to 69, queued at 70 to 129 and done from 130, which gives the indexes checked below.
    EXPECT_EQ(shown, (std::map<std::string, int>{{"done", 60}, {"failed", 70}, {"queued", 60}}));
    EXPECT_EQ(outbox[0]["status"], "failed");
    EXPECT_EQ(outbox[70]["id"], 2) << "an old change that somebody sends again";
    EXPECT_EQ(outbox[130]["id"], 1) << "an old change that was sent last";
}

TEST_F(WritebackEnabling, OnlyACleanDryRunCanBeApproved) {
    // 19 reads and one write make exactly 20 calls, the most that a dry run lets through; the
    // endless loop below goes over it.
    define_stream(create("for (let i = 0; i < 19; i++) ctx.http.get('/x'); ctx.emit(ctx.http.put('/x', {}).json)"));
    connect();
    // No dry run has been made yet, so there is nothing to approve.
    EXPECT_THAT(turn(true), StartsWith(kNoCleanDryRun));
    EXPECT_EQ(request()["requested"], true);

    // Each body fails in its own way: it throws, emits a record without the mapped ID, exceeds the
    // calls, or uses a method that is refused. The third emits a good record first, so that its
    // error can come from nothing but the calls. `many` returns the refusal as an entry's `error`,
    // so the fourth throws it to bring it into the report.
    for (const auto& [body, error] : std::vector<std::pair<std::string, std::string>>{
             {"throw new Error('no way')", "no way"},
             {"ctx.emit({name: 'keyless'})", "the handler emitted no record the stream mapping can read"},
             {"ctx.emit({id: 1}); for (;;) ctx.http.get('/x')", "more than 20 calls"},
             {"throw new Error(ctx.http.many([{method: 'DELETE', path: '/x'}])[0].error)",
              "method DELETE: GET, POST"}}) {
        define_stream(create(body));
        const auto answer = request();
        EXPECT_EQ(answer["requested"], false) << body;
        EXPECT_THAT(answer["dry_run"]["ops"]["create"]["error"].dump(), HasSubstr(error));
        EXPECT_THAT(turn(true), StartsWith(kNoCleanDryRun));
        EXPECT_EQ(state(), "off");
    }
}

TEST_F(WritebackEnabling, AnApprovalIsOfTheVersionThatThePersonRead) {
    define_stream();
    connect();
    // Keeps the hash of the first version, which stands for a page that was opened before the
    // definition changed.
    const std::string read = request()["dry_run"]["hash"];
    define_stream(create("ctx.emit({id: 'other'})"));
    const std::string current = request()["dry_run"]["hash"];
    // The newer version has a clean dry run of its own, so this refusal is due to the hash alone.
    // An empty answer from turn() means success.
    EXPECT_THAT(turn(true, read), StartsWith(kNoCleanDryRun));
    EXPECT_EQ(turn(true, current), "");

    // A dry run of the earlier version that ends only now.
    EXPECT_EQ(error_of([&] {
                  with_writer(store, "system", [&](db::Connection& db) {
                      record_writeback_dry_run(db, {"crm", "items"}, read, true, Json::object(), caller);
                  });
              }),
              "the write handler of crm.items changed during its dry run: request again");
    // Another request for the approved version must not take the approval back, nor may the late
    // report above.
    EXPECT_EQ(request()["enabled"], true);
    EXPECT_EQ(state(), "on");
}

TEST_F(WritebackEnabling, WhateverChangesTheRequestsSwitchesItOff) {
    struct Case {
        // Plain pointers, so the texts must outlive the list: literals do, and `other_path` is a
        // variable outside the loop for this reason.
        const char *stream, *spec, *state;
    };
    const auto other_path = json_text({{"base_url", provider.url("/v2")}});
    // The first case alters the code that reads and the rate limit, neither of which shapes a
    // write, so the approval stays. After the last one no handler is left and state() reads back
    // an empty text.
    for (const auto& [stream, spec, expected] : std::vector<Case>{
             {R"({"code":"function run() {}"})", R"({"rate_limit":{"per_minute":5}})", "on"},
             {R"({"write":{"columns":["name"]}})", "{}", "off"},
             {R"({"mapping":{"name":"title"}})", "{}", "off"},
             {R"({"types":{"name":"text"}})", "{}", "off"},
             {R"({"target_table":"others"})", "{}", "off"},
             {"{}", other_path.c_str(), "off"},
             {R"({"updated_at":"size"})", "{}", "off"},
             {"{}", R"({"auth":{"kind":"header"}})", "off"},
             {"{}", R"({"auth":{"secret":"other"},"secrets":[{"name":"token"},{"name":"other"}]})", "off"},
             {"{}", R"({"client_headers":{"X-HTTP-Method-Override":"DELETE"}})", "off"},
             {R"({"write":null})", "{}", ""}}) {
        // Starts every case again from an approved stream, as most of the cases before it have
        // switched it off.
        define_stream();
        connect();
        enable();
        define_stream(json(stream), spec);
        EXPECT_EQ(state(), expected) << stream << spec;
    }
    // Relies on the last case above, which removed the `write` block; keep that case at the end.
    EXPECT_EQ(turn(false), "crm.items declares no write handler");
    EXPECT_THAT(request().dump(), HasSubstr("crm.items declares no `write` block"));
}

TEST_F(WritebackEnabling, AnApprovalOutlivesTheHashOfAnEarlierBuild) {
    constexpr auto kOther = R"({"client_headers":{"X-Account":"7"}})";
    struct Case {
        // Minutes from each version to noon: the first has no headers, the second has, the third has none again.
        std::vector<int> versions;
        // `state` is what is stored before the renewal and `renewed` what must be there after it.
        const char *state, *renewed;
    };
    // The dry run was 20 minutes before noon, and the approval 10.
    for (const auto& [versions, state, renewed] : std::vector<Case>{{{30}, "on", "on"},
                                                                    {{20}, "on", "on"},
                                                                    {{40, 30}, "on", "on"},
                                                                    {{30, 20}, "on", "off"},
                                                                    {{30, 15}, "on", "off"},
                                                                    {{30, 5}, "on", "off"},
                                                                    {{30, 5, 4}, "on", "off"},
                                                                    {{30}, "requested", "requested"},
                                                                    {{30, 5}, "requested", "off"}}) {
        SCOPED_TRACE(testing::PrintToString(versions) + state);
        // Versions must count from 1 again, because the UPDATE below finds them as `i + 1`.
        execute("DELETE FROM _tavro_connector_versions; DELETE FROM _tavro_connectors; DELETE FROM _tavro_writeback");
        for (std::size_t i = 0; i < versions.size(); ++i) {
            define_stream(Json::object(), i == 1 ? kOther : "{}");
            execute(
                fmt::format("UPDATE _tavro_connector_versions SET saved_at=datetime('2026-01-01 12:00','-{} minutes') "
                            "WHERE version={}",
                            versions[i], i + 1));
        }
        connect();
        request();
        // Puts 'h' wherever a hash is kept, the report included, so that the stored values agree
        // with each other but not with the hash that is computed now. Just the times are left to
        // tell which version was meant.
        execute(fmt::format(
            "UPDATE _tavro_writeback SET state='{}', hash='h', approved_hash='h', dry_hash='h', "
            "dry_report=json_set(dry_report,'$.hash','h'), dry_at=datetime('2026-01-01 12:00','-20 minutes'), "
            "enabled_at=datetime('2026-01-01 12:00','-10 minutes')",
            state));
        with_writer(store, "system", renew_write_approvals);
        // Needs the qualified name because the loop's `state` hides the method.
        EXPECT_EQ(WritebackEnabling::state(), renewed);
        const auto shown = writeback_overview({store, full_person()})["streams"][0];
        // The std::string makes this a comparison of texts; two `const char*` would compare
        // addresses.
        EXPECT_EQ(shown["dry_run_current"], renewed != std::string("off"));
        // The person's page was drawn after the update, and the definition is stored again as it was.
        EXPECT_EQ(turn(true, shown["dry_run"]["hash"]).empty(), renewed != std::string("off"));
        // Stores the latest definition once more: the second of two has the header, a single one
        // and the third of three have not. A `requested` case is expected to be `on` here, since
        // turn() has just approved it.
        define_stream(Json::object(), versions.size() == 2 ? kOther : "{}");
        EXPECT_EQ(WritebackEnabling::state(), renewed == std::string("off") ? "off" : "on");
    }
}

TEST_F(WritebackEnabling, ADefinitionFailsWithItsBinding) {
    start();
    // Makes any later UPDATE of the table fail, so the definition breaks when it comes to switch
    // the write-back off. The version must still be 1, which shows that the new definition was
    // undone with it.
    execute("CREATE TRIGGER jam BEFORE UPDATE ON _tavro_writeback BEGIN SELECT raise(ABORT, 'jammed'); END");
    const auto stream = writeback_stream_spec(create("ctx.emit({id: 'other'})"));
    EXPECT_EQ(call("connector_stream_set", {{"connector", "crm"}, {"stream", stream}}), "database: jammed");
    EXPECT_EQ(rows("SELECT version FROM _tavro_connectors"), "1");
}

TEST_F(WritebackEnabling, WritesNeedTheRightAndTheApproval) {
    define_stream();
    connect();
    // Joins the answers of both ways to write, so that one matcher can demand the same refusal
    // from each.
    const auto both_ways = [&] {
        return upsert(R"([{"name":"x"}])").dump() + sql("INSERT INTO items(name) VALUES('x')").dump();
    };
    const auto both_say = [](const std::string& text) {
        return testing::AllOf(HasSubstr("refused (UPSERT): " + text), HasSubstr("refused (INSERT): " + text));
    };
    EXPECT_THAT(both_ways(), both_say("write-back is off for crm.items"));
    request();
    EXPECT_THAT(both_ways(), both_say("write-back for crm.items is requested"));
    turn(true);
    // Even with the approval given, an import cannot write to the table: it is refused for being
    // sealed.
    call("file_put", {{"name", "f.csv"}, {"text", "id;name\n1;x\n"}});
    EXPECT_THAT(call("import_run", {{"file", "f.csv"}, {"table", "items"}, {"key_columns", {"id"}}}).dump(),
                HasSubstr("'items' is a sealed table owned by connector:crm/items"));
    // The approval stands, so what is refused now is the person, who has `write` but not `push`.
    become("bo@example.com", {"read", "write"});
    EXPECT_THAT(both_ways(), both_say("'items' is written back to crm.items: that needs the right 'push'"));
    // No row and no outbox entry may remain from the refused attempts: "0" from the count,
    // followed by an empty list.
    EXPECT_EQ(rows("SELECT count(*) FROM items") + entries(), "0");
}

}  // namespace
}  // namespace tavro::test
