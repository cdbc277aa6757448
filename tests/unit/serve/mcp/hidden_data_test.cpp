/*
 * Checks that what is hidden from a caller does not come out through the answer of some tool. The
 * fixture fills a workspace as a boss with full rights and marks what is hidden with recognisable
 * names, words and numbers. `expect_silence` then plays one fixed list of calls as Ana, takes out
 * of each answer what she gave or knows, and searches the rest for the marks; four tests do this
 * under four kinds of restriction. The two fixtures derived from it keep the workspace but try
 * short sequences of ordinary calls, where one step prepares what a later one might reveal.
 */
#include <gmock/gmock.h>
#include <re2/re2.h>

#include <set>

#include "base/text.h"
#include "catalog/stream_tables.h"
#include "support/eventually.h"
#include "support/model_files.h"
#include "support/peer.h"
#include "support/server_state.h"
#include "writeback/enabling.h"

namespace tavro {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using Texts = std::vector<std::string>;

// A workspace in which the boss did everything that leaves a trace. Whatever is hidden from the others has "zeta" in
// its name and "omicron" in its values.
struct HiddenData : testing::Test, test::Server {
    // The reply carries three marks at once, a number that starts with 777, a field with zeta and
    // the value omicron, so a reply that is passed on to the wrong caller is found by any of them.
    test::Peer provider{test::Reply::json({{"id", 777003}, {"zeta_owner", "omicron"}})};
    // Whatever is asked of this registry, it answers with a package that fills a hidden table.
    test::Peer registry{test::Reply::json(*parse_json(R"({"spec":{"base_url":"https://203.0.113.7","streams":[
        {"name":"s","code":"x","target_table":"zeta_leads","key_columns":["id"],"mapping":{"id":"id"}}]}})"))};

    // The order matters: the model has to be there before texts are given a meaning, tables before
    // the views and questions on them, and the connector 'crm' before the update that gives it the
    // provider's address.
    HiddenData() : Server(test::peer_settings()) {
        // `connector_install` in the list of calls gets its package from here, so its answer
        // depends on no outside service.
        settings.connector_registry = registry.url();
        person_set(store, "boss@example.com", Texts(kRights.begin(), kRights.end()), {});
        test::install_small_model(store);
        // Later entries need earlier ones: zeta_copy reads zeta_kept, which reads zeta_vault. The
        // UPDATE adds 1000 to each pay, so 777001 becomes 778001 and the history holds both; that
        // is why the tests look for 777 and for 778. zeta_old is defined only to be dropped, which
        // leaves its name in the records.
        for (const auto& [tool, arguments] : std::vector<std::pair<std::string, const char*>>{
                 {"table_define", R"({"name":"people","primary_key":["id"],"columns":[{"name":"id","type":"integer"},
                     {"name":"name"},{"name":"email"},{"name":"team"},{"name":"zeta_pay","type":"integer"}]})"},
                 {"table_define", R"({"name":"memos","primary_key":["id"],"columns":[{"name":"id"},{"name":"text"}]})"},
                 {"table_define",
                  R"({"name":"zeta_vault","primary_key":["id"],"columns":[{"name":"id","type":"integer"},
                     {"name":"zeta_note"}]})"},
                 {"table_define", R"({"name":"zeta_old","columns":[{"name":"zeta_x"}]})"},
                 {"table_upsert", R"({"table":"people","key_columns":["id"],"rows":[
                     {"id":1,"name":"Ada","email":"ada@omicron.org","team":"north","zeta_pay":777001},
                     {"id":2,"name":"Sigma","email":"bo@omicron.org","team":"south","zeta_pay":777002}]})"},
                 {"table_upsert",
                  R"({"table":"zeta_vault","key_columns":["id"],"rows":[{"id":1,"zeta_note":"omicron"}]})"},
                 {"sql_execute", R"({"sql":"UPDATE people SET zeta_pay=zeta_pay+1000, email='new.'||email"})"},
                 {"view_define", R"({"name":"zeta_view","sql":"SELECT zeta_note FROM zeta_vault"})"},
                 {"view_define", R"({"name":"zeta_rich","sql":"SELECT id FROM people WHERE zeta_pay > 1"})"},
                 {"view_define", R"({"name":"zeta_kept","sql":"SELECT * FROM zeta_vault","materialize":true})"},
                 {"view_define", R"({"name":"zeta_copy","sql":"SELECT * FROM zeta_kept","materialize":true})"},
                 {"question_define",
                  R"({"name":"zeta_total","base":"SELECT * FROM zeta_vault","measures":{"zeta_n":"count(*) "}})"},
                 {"question_define",
                  R"({"name":"pay","base":"SELECT * FROM people","measures":{"average":"avg(zeta_pay) "}})"},
                 {"question_record", R"({"name":"zeta_total"})"},
                 {"question_record", R"({"name":"pay"})"},
                 {"check_define", R"({"name":"zeta_filled","table":"zeta_vault","sql":"SELECT * FROM zeta_vault"})"},
                 {"check_run", "{}"},
                 {"import_recipe_save", R"({"name":"zeta_monthly","table":"zeta_vault","key_columns":["id"]})"},
                 {"table_define",
                  R"({"name":"books","primary_key":["id"],"columns":[{"name":"id"},{"name":"zeta_price"}]})"},
                 {"import_recipe_save",
                  R"({"name":"stock","table":"books","key_columns":["id"],"columns":{"p":"zeta_price"}})"},
                 {"table_drop", R"({"table":"zeta_old"})"},
                 {"extension_meaning_define", R"({"table":"zeta_vault","text_column":"zeta_note"})"},
                 {"extension_meaning_define",
                  R"({"table":"people","text_column":"name","speaker_column":"email","time_column":"zeta_pay"})"},
             }) {
            // A refused step is reported with its tool and arguments, but the construction goes
            // on, so one broken step can cause further failures after it. The first one reported
            // is the one to look at.
            const auto outcome = ask("boss@example.com", tool, *parse_json(arguments));
            EXPECT_EQ(outcome.refusal, std::nullopt) << tool << arguments;
        }
        // The texts get their meaning in the background. Without waiting until none is pending,
        // the passage searches could run against a half-filled index and find nothing for the
        // wrong reason.
        EXPECT_TRUE(test::eventually(
            [&] { return ask("boss@example.com", "extension_meaning_status", nullptr).answer["pending"] == 0; }));
        // These rows go straight into the internal tables, so no tool checks them. They have to
        // fit each other by hand: the sealed table, the connector's spec, its runs and its
        // schedule all speak of the stream 'leads' or of its table.
        with_writer(store, "system", [&](db::Connection& db) {
            sealed_table_create(db, {.connector = "crm", .name = "leads", .target_table = "zeta_leads"});
            // The runs have different numbers, 777004, 777005 and 777009, so a failure message
            // shows which row came through. The stream 'zeta_gone' is not in the spec of 'crm',
            // and its run is there all the same. The three builder sessions belong to Ana, who
            // continues them in the list of calls; `SELECT *` supplies their id and state, the
            // constants the other columns. Ana is in North but not in zeta_team, so the names of
            // that team, its member and its policy are hidden from her too.
            db.batch(R"sql(
INSERT INTO _tavro_connectors(name, spec) VALUES('crm', '{"auth":{"kind":"bearer"},"streams":[
    {"name":"leads","target_table":"zeta_leads","schedule":{"every_minutes":60},
     "code":"function run(ctx) { ctx.log(`omicron`, ctx.http.get(`/leads`)) }"}]}');
INSERT INTO _tavro_connector_runs(connector,stream,dry_run,status,fetched,error)
    VALUES('crm','leads',0,'failed',777004,'omicron'),('crm','zeta_gone',1,'failed',777005,'omicron');
INSERT INTO _tavro_connector_runs(connector,stream,dry_run,status,fetched,http_calls)
    VALUES('crm','leads',1,'failed',777009,777009);
INSERT INTO _tavro_connector_schedule(connector,stream,last_status) VALUES('crm','leads','refused: omicron');
INSERT INTO _tavro_purged(table_name,connector,stream,columns) VALUES('zeta_gone','crm','gone','["zeta_c"]');
INSERT INTO _tavro_deps(object,kind,depends_on) VALUES('zeta_view','view','zeta_gone');
INSERT INTO _tavro_tasks(kind,policy,subject,reason) VALUES('policy_review','p','zeta_vault','zeta_vault appeared');
INSERT INTO _tavro_builder(id,state,mode,connector,name,domain,docs_url,created_by)
    SELECT *,'create','crm','Crm','crm.localhost','','ana@example.com' FROM (VALUES
        ('building','{"phase":"build","current":"leads"}'), ('showing','{"phase":"site_build"}'),
        ('checking','{"phase":"verify","entity_status":{"leads":{"state":"done","stream":"leads"}}}'));
INSERT INTO _tavro_team_members(team,email) VALUES('North','ana@example.com'),('zeta_team','zeta_man@example.com');
INSERT INTO _tavro_teams(name) VALUES('zeta_team');
INSERT INTO _tavro_people(email,rights) VALUES('zeta_man@example.com','["read"]');
INSERT INTO _tavro_policies(name,kind,principal,latest_version,active_version) VALUES('zeta_p','team','zeta_team',1,1);
INSERT INTO _tavro_policy_versions(name,version,text,spec,status) VALUES('zeta_p',1,'zeta','{"tables":{
    "people":{"columns":{"id":"allow"}},"books":{"columns":{"id":"allow"}},"memos":{"columns":{"id":"allow"}}}}',
    'active');)sql");
            // The provider's address is known only at run time, so it is set into the spec
            // afterwards. `account_path` points at zeta_owner, which makes a connection check
            // report 'omicron' as the account.
            db.run(R"sql(UPDATE _tavro_connectors SET spec=json_set(spec, '$.base_url', ?,
                '$.auth_check', json('{"path":"/me","account_path":"zeta_owner"}')))sql",
                   provider.url());
        });
        // Comes last because it sends changes to the provider's connector 'desk' and counts the
        // whole outbox at its end; other write-backs before it would change the counts.
        fill_outbox();
    }

    // Each of the two write-back tables gets an entry that failed, one in conflict and one that waits.
    void fill_outbox() {
        const auto boss = [&](const char* tool, const Json& arguments) {
            EXPECT_EQ(ask("boss@example.com", tool, arguments).refusal, std::nullopt) << tool << arguments;
        };
        // Both streams deliver the rows a, b, c and mine; only mine is named Ada, the others are
        // Sigma. The `fetch` code returns something for b alone, a pay of 777006 where 'omicron'
        // had been read, and that is the conflict. For a, `update` throws outside a dry run, with
        // the name and the pay in its text, so the stored error itself contains hidden values. The
        // high rate keeps the sending from waiting.
        const auto stream = [](const char* name, const char* table) {
            return Json{
                {"name", name},
                {"target_table", table},
                {"key_columns", {"id"}},
                {"mapping", {{"id", "id"}, {"name", "name"}, {"zeta_pay", "zeta_pay"}}},
                {"code",
                 "function run(ctx) { return ['a', 'b', 'c', 'mine'].map(id => "
                 "({id, name: id === 'mine' ? 'Ada' : 'Sigma', zeta_pay: 'omicron'})) }"},
                {"write",
                 {{"rate_per_minute", 1'000'000},
                  {"fetch", "function run(ctx) { if (ctx.write.id === 'b') ctx.emit({id: 'b', zeta_pay: 777006}) }"},
                  {"update",
                   "function run(ctx) { if (!ctx.dryRun) throw 'Sigma ' + ctx.write.row.zeta_pay; ctx.emit({id: 'omicron'}) }"}}}};
        };
        boss("connector_define", {{"name", "desk"},
                                  {"spec",
                                   {{"base_url", provider.url()},
                                    {"streams", {stream("tickets", "tickets"), stream("zeta_ds", "zeta_deals")}}}}});
        // For each stream a dry run and a real run come first, then the request, and then an
        // administrator switches the write-back on. Changes to the tables are made only after
        // that, so that they enter the outbox.
        for (const auto* name : {"tickets", "zeta_ds"}) {
            for (const bool dry_run : {true, false})
                boss("connector_run", {{"connector", "desk"}, {"stream", name}, {"dry_run", dry_run}});
            boss("connector_write_request_enable", {{"connector", "desk"}, {"stream", name}});
            writeback_set(Caller::administrator(store), {{"desk", name}, true, std::nullopt});
        }
        for (const std::string table : {"tickets", "zeta_deals"})
            boss("sql_execute", {{"sql", "UPDATE " + table + " SET zeta_pay='777007' WHERE id IN ('a','b')"}});
        // Sends the changes of a and b. Those of c are made after it and nothing sends them, so
        // they stay queued.
        send_changes();
        for (const std::string table : {"tickets", "zeta_deals"})
            boss("sql_execute", {{"sql", "UPDATE " + table + " SET zeta_pay='777008' WHERE id='c'"}});
        // Two tables with a and b make four failed entries, the conflicts among them, and c makes
        // two queued ones. The list of calls names entries by number, from 1 to 6, and relies on
        // these six.
        EXPECT_EQ(json_text(ask("boss@example.com", "outbox_list", nullptr).answer["counts"]),
                  R"({"failed":4,"queued":2})");
    }

    // Everything that the caller is told, without the names that they gave or know.
    void expect_silence(const Texts& known, const Texts& secrets);
};

// One call as Ana makes it, with its arguments as JSON text. The calls run in the order of the
// list and some need what an earlier one left: memos.csv is put before it is imported, the
// transform 'cut' is defined before its enabling is requested, and the connector 'mine' is defined
// before it is detached. Where Ana lacks a right the earlier call is refused, and the later one
// then tests another refusal.
struct Call {
    std::string tool;
    const char* arguments = "{}";
};

// Every tool at least once, those that destroy at the end.
const std::vector<Call> kCalls = {
    {"workspace_describe"},
    {"workspace_health"},
    {"workspace_guide"},
    {"workspace_changelog"},
    {"job_status", R"({"job_id":"job_0"})"},
    {"job_cancel", R"({"job_id":"job_0"})"},
    {"connector_authenticate", R"({"connector":"crm"})"},
    {"connection_check", R"({"connector":"crm"})"},
    {"connection_list"},
    {"site_learn_start", R"({"site":"https://example.com"})"},
    {"site_learn_status"},
    {"site_learn_calls"},
    {"site_learn_call"},
    {"site_learn_note"},
    {"site_learn_try"},
    {"site_learn_stop"},
    {"connector_call", R"({"connector":"crm","path":"/leads"})"},
    {"connector_mcp_tools", R"({"connector":"crm"})"},
    {"connector_test", R"({"connector":"crm","stream":"leads"})"},
    {"connector_run", R"({"connector":"crm","stream":"leads"})"},
    {"connector_run_list"},
    {"connector_schedule_status"},
    {"connector_schedule_request_enable", R"({"connector":"crm","stream":"leads"})"},
    {"feedback_send", R"({"message":"the tables look fine to me today"})"},
    {"sql_query", R"({"sql":"SELECT * FROM people"})"},
    {"sql_query", R"({"sql":"SELECT * FROM nowhere"})"},
    {"sql_query", R"({"sql":"SELECT * FROM zeta_view"})"},
    {"sql_query", R"({"sql":"PRAGMA table_info(people);"})"},
    {"table_describe", R"({"table":"people"})"},
    {"table_describe", R"({"table":"nothing"})"},
    {"table_describe", R"({"table":"zeta_vault"})"},
    {"table_profile", R"({"table":"people"})"},
    {"table_profile", R"({"table":"zeta_vault"})"},
    {"table_history", R"({"table":"people"})"},
    {"table_history", R"({"table":"zeta_vault"})"},
    {"question_list"},
    {"question_run", R"({"name":"nothing"})"},
    {"question_run", R"({"name":"pay"})"},
    {"question_run", R"({"name":"zeta_total"})"},
    {"question_record", R"({"name":"zeta_total"})"},
    {"question_history", R"({"name":"pay"})"},
    {"question_history", R"({"name":"zeta_total"})"},
    {"question_define",
     R"({"name":"people_count","sql":"SELECT count(*) AS value FROM people WHERE name<>'zeta_vault zeta_view'"})"},
    {"question_run", R"({"name":"people_count"})"},
    {"check_run"},
    {"check_define", R"({"name":"mine","sql":"SELECT id FROM people WHERE id<0"})"},
    {"view_define", R"({"name":"everybody","sql":"SELECT * FROM people"})"},
    {"view_define", R"({"name":"named","sql":"SELECT id, name FROM people"})"},
    {"view_refresh", R"({"name":"zeta_kept"})"},
    {"extension_anonymization_suggest", R"({"table":"people"})"},
    {"extension_anonymization_suggest", R"({"table":"zeta_vault"})"},
    {"extension_pack_list"},
    {"extension_meaning_status"},
    {"extension_meaning_passage_search", R"({"table":"people","text":"Ada"})"},
    {"extension_meaning_passage_search", R"({"table":"zeta_vault","text":"Ada"})"},
    {"extension_meaning_define", R"({"table":"zeta_vault","text_column":"id"})"},
    {"extension_meaning_define", R"({"table":"people","text_column":"email"})"},
    {"extension_meaning_passage_search", R"({"table":"people","text":"Ada"})"},
    {"extension_transform_test",
     R"({"code":"function transform(v) { return v + '!'; }","table":"people","column":"zeta_pay"})"},
    {"extension_transform_define", R"({"name":"cut","code":"function transform(v) { return v[0]; }"})"},
    {"extension_transform_request_enable", R"({"name":"cut","table":"zeta_vault","column":"zeta_note"})"},
    {"extension_transform_list"},
    {"extension_transform_drop", R"({"name":"cut"})"},
    {"file_put", R"({"name":"memos.csv","text":"id;text\n1;x\n"})"},
    {"file_list"},
    {"file_upload_request", R"({"name":"more.csv"})"},
    {"file_profile", R"({"file":"memos.csv"})"},
    {"import_list"},
    {"import_recipe_get", R"({"name":"zeta_monthly"})"},
    {"import_recipe_get", R"({"name":"stock"})"},
    {"import_recipe_save", R"({"name":"mine","table":"memos","key_columns":["id"]})"},
    {"import_recipe_save", R"({"name":"theirs","table":"zeta_leads","key_columns":["id"]})"},
    {"import_run", R"({"file":"memos.csv","table":"people","key_columns":["id"]})"},
    {"import_run", R"({"file":"memos.csv","recipe":"zeta_monthly"})"},
    {"import_run", R"({"file":"memos.csv","recipe":"stock"})"},
    {"table_upsert", R"({"table":"people","key_columns":["id"],"rows":[{"id":2,"team":"north"}]})"},
    {"table_upsert", R"({"table":"people","key_columns":["nothing"],"rows":[{"id":9}]})"},
    {"table_upsert", R"({"table":"zeta_vault","key_columns":["id"],"rows":[{"id":9}]})"},
    {"table_upsert", R"({"table":"zeta_leads","key_columns":["id"],"rows":[{"id":9}]})"},
    {"sql_query", R"({"sql":"SELECT * FROM people"})"},
    {"sql_execute", R"({"sql":"INSERT INTO memos(id) SELECT name FROM nowhere"})"},
    {"sql_execute", R"({"sql":"INSERT INTO people(id) VALUES(1) "})"},
    {"table_define", R"({"name":"people","columns":[{"name":"extra"}]})"},
    {"table_define", R"({"name":"zeta_vault","columns":[{"name":"id","type":"text"}]})"},
    {"table_define", R"({"name":"zeta_leads","columns":[{"name":"extra"}]})"},
    {"connector_scaffold", R"({"template":"api_key"})"},
    {"connector_list"},
    {"connector_get", R"({"name":"crm"})"},
    {"connector_publish_request", R"({"connector":"crm"})"},
    {"connector_publish_request", R"({"connector":"desk"})"},
    {"connector_install", R"({"site":"zeta_leads","author":"bo","name":"crm"})"},
    {"connector_install", R"({"site":"zeta_leads","author":"bo","name":"bought"})"},
    {"connector_builder_open", R"({"name":"Crm","domain":"crm.localhost","mode":"modify","connector":"crm"})"},
    {"connector_builder_step", R"({"session":"building","report":{"kind":"entity","result":{"entity":"leads",
        "status":"done","stream":"leads"}}})"},
    {"connector_builder_step", R"({"session":"checking","report":{"kind":"verify","result":{"status":"ok"}}})"},
    {"connector_builder_step", R"({"session":"checking","do":{"op":"call","path":"/leads"}})"},
    {"connector_builder_step", R"({"session":"showing","report":{"kind":"site_build",
        "result":{"streams":["leads"]}}})"},
    {"connector_builder_app", R"({"session":"checking"})"},
    {"connector_builder_app", R"({"session":"showing"})"},
    {"connector_define", R"({"name":"crm","spec":{}})"},
    {"connector_define", R"({"name":"mine","spec":{"base_url":"https://203.0.113.7","streams":[{"name":"s","code":"x",
        "target_table":"zeta_leads","key_columns":["id"],"mapping":{"id":"id"}}]}})"},
    {"connector_define", R"({"name":"mine","spec":{"base_url":"https://203.0.113.7","streams":[{"name":"s","code":"x",
        "target_table":"people","key_columns":["id"],"mapping":{"id":"id"}}]}})"},
    {"connector_stream_set", R"({"connector":"crm","stream":{"name":"s"}})"},
    {"connector_stream_set", R"({"connector":"mine","stream":{"name":"t","code":"x","target_table":"zeta_vault",
        "key_columns":["id"],"mapping":{"id":"id"}}})"},
    {"connector_stream_remove", R"({"connector":"crm","stream":"nothing"})"},
    {"table_seal", R"({"table":"people"})"},
    {"table_seal", R"({"table":"zeta_leads"})"},
    {"table_seal", R"({"table":"zeta_view"})"},
    {"connector_detach", R"({"connector":"crm"})"},
    {"connector_detach", R"({"connector":"mine","mode":"purge"})"},
    {"connector_write_request_enable", R"({"connector":"desk","stream":"tickets"})"},
    {"connector_write_request_enable", R"({"connector":"desk","stream":"nothing"})"},
    {"table_upsert", R"({"table":"zeta_deals","key_columns":["nothing"],"rows":[{"name":"x"}]})"},
    {"table_upsert", R"({"table":"tickets","key_columns":["id"],"rows":[{"id":"b","name":"x"}]})"},
    {"table_upsert", R"({"table":"tickets","key_columns":["id"],"rows":[{"id":"mine","name":"x"},{"name":"y"}]})"},
    {"sql_execute", R"({"sql":"INSERT INTO tickets(name) VALUES('z') "})"},
    {"sql_execute", R"({"sql":"UPDATE tickets SET name='x' "})"},
    {"sql_execute", R"({"sql":"UPDATE zeta_deals SET name='x' "})"},
    {"connector_write_status"},
    {"sql_query", R"({"sql":"SELECT _sync_error FROM tickets"})"},
    {"outbox_list"},
    {"outbox_list", R"({"table":"zeta_deals"})"},
    {"outbox_retry", R"({"outbox_id":1})"},
    {"outbox_retry", R"({"outbox_id":2})"},
    {"outbox_retry", R"({"outbox_id":4})"},
    {"outbox_cancel", R"({"outbox_id":5})"},
    {"outbox_cancel", R"({"outbox_id":6})"},
    {"table_upsert", R"({"table":"books","key_columns":["id"],"rows":[{"id":9}]})"},
    {"table_describe", R"({"table":"books"})"},
    {"sql_execute", R"({"sql":"INSERT INTO books(id) VALUES(1) "})"},
    {"table_define", R"({"name":"books","columns":[{"name":"extra"}]})"},
    {"table_seal", R"({"table":"books"})"},
    {"import_recipe_save", R"({"name":"mine2","table":"books","key_columns":["id"]})"},
    {"import_recipe_save", R"({"name":"stock","table":"memos","key_columns":["id"]})"},
    {"import_recipe_save", R"({"name":"mine3","table":"tickets","key_columns":["id"]})"},
    {"import_recipe_save", R"({"name":"zeta_monthly","table":"memos","key_columns":["id"]})"},
    {"import_run", R"({"file":"memos.csv","table":"books","key_columns":["id"],"dry_run":false})"},
    {"connector_stream_set", R"({"connector":"desk","stream":{"name":"t","code":"x","target_table":"books",
        "key_columns":["id"],"mapping":{"id":"id"}}})"},
    {"connector_stream_remove", R"({"connector":"desk","stream":"tickets"})"},
    {"connector_detach", R"({"connector":"desk"})"},
    {"connector_run", R"({"connector":"desk"})"},
    {"view_define", R"({"name":"zeta_kept","sql":"SELECT 1 AS x"})"},
    {"question_define", R"({"name":"pay","sql":"SELECT 1 AS value"})"},
    {"check_define", R"({"name":"zeta_filled","sql":"SELECT 1 AS x"})"},
    {"table_drop", R"({"table":"books"})"},
    {"table_drop", R"({"table":"tickets"})"},
    {"policy_propose", R"({"name":"p"})"},
    {"policy_test", R"({"name":"team"})"},
    {"policy_request_activation", R"({"name":"team"})"},
    {"policy_retire", R"({"name":"team"})"},
    {"policy_list"},
    {"policy_explain", R"({"who":"North"})"},
    {"team_list"},
    {"question_drop", R"({"name":"zeta_total"})"},
    {"question_drop", R"({"name":"people_count"})"},
    {"view_drop", R"({"name":"zeta_view"})"},
    {"view_drop", R"({"name":"people"})"},
    {"table_drop", R"({"table":"zeta_leads"})"},
    {"table_drop", R"({"table":"zeta_vault"})"},
    {"connector_detach", R"({"connector":"mine","mode":"purge","confirm":true})"},
    {"table_drop", R"({"table":"people"})"},
    {"workspace_health"},
};

// `known` are names that the caller may be told, `secrets` are parts of words that must not be
// left in any answer. Each call of this function plays the whole list, including the drops at its
// end, so a test can use it once per workspace.
void HiddenData::expect_silence(const Texts& known, const Texts& secrets) {
    for (const auto& [tool, arguments] : kCalls) {
        const auto outcome = ask("ana@example.com", tool, *parse_json(arguments));
        // A refusal is searched just like a result, since an error text can give away a name as
        // well as a row can. `told` stays unchanged for the failure message, and only the copy is
        // cut down.
        const auto told = outcome.refusal.value_or(json_text(outcome.answer));
        auto rest = told;
        // Random ids and tokens, and the time in a backup's name may hold any digits.
        RE2::GlobalReplace(&rest, "[0-9a-f]{12,}|[0-9]{8}T[0-9]{9}", "");
        // Names are taken out as they stand, so only the exact text is forgiven. With 'zeta_vault'
        // known, an answer with 'zeta_vault' and 'zeta_view' still fails, because the second one
        // keeps its 'zeta'.
        for (const auto& word : known) rest = replace_all(rest, word, "");
        // Quotes become spaces so that names stand alone: {"table":"zeta_vault"} yields the word
        // zeta_vault, which the answer may then repeat. A word counts only if it begins with
        // zeta_. In name<>'zeta_vault zeta_view' the first word begins with name, so zeta_vault is
        // not forgiven there. Other words of the arguments, such as 'people', are never taken out
        // here.
        for (const auto& word : split(replace_all(arguments, "\"", " "), ' '))
            if (word.starts_with("zeta_")) rest = replace_all(rest, word, "");
        // All secrets are tried on all answers without stopping, so one run shows each place that
        // tells something.
        for (const auto& secret : secrets)
            EXPECT_EQ(rest.find(secret), rest.npos) << tool << arguments << " tells " << secret << ": " << told;
    }
}

// The restriction here is the list in Ana's rights, which names whole tables and single columns as
// table.column. She sees every row, so the name Sigma in people is no secret in this test.
TEST_F(HiddenData, IsNotToldToAPersonWithHiddenTablesAndColumns) {
    const Texts hidden = {"zeta_vault",   "zeta_leads", "zeta_old",         "zeta_gone",       "people.zeta_pay",
                          "people.email", "zeta_deals", "tickets.zeta_pay", "books.zeta_price"};
    person_set(store, "ana@example.com", Texts{"read", "write", "schema", "destructive", "push"}, hidden);
    // The names in her own rights may be repeated to her. What was built on them may not:
    // zeta_view, zeta_total or zeta_monthly are not among the known names and would be found by
    // 'zeta'.
    expect_silence({"zeta_deals", "zeta_vault", "zeta_leads", "zeta_old", "zeta_gone", "people.zeta_pay", "zeta_pay",
                    "books.zeta_price"},
                   {"zeta", "omicron", "777", "778"});
}

// Her rights hide nothing, so the policy of North has to do it all, and no name is excused. Its
// row filters leave her Ada in people and the row 'mine' in tickets, which is why Sigma is sought
// as well. The stored addresses end in omicron.org, so the mask must not show the domain.
TEST_F(HiddenData, IsNotToldToAMemberOfATeam) {
    person_set(store, "ana@example.com", Texts{"read", "write", "schema", "destructive", "push"}, {});
    policy("team", "team", "North", R"({"tables":{"memos":{"columns":{"id":"allow","text":"allow"}},
        "tickets":{"rows":"name<>'Sigma'","columns":{"id":"allow","name":"allow"}},
        "people":{"rows":"team='north'","columns":{"id":"allow","name":"allow","team":"allow",
                                                   "email":{"mask":"email_prefix","args":[2]}}}}})");
    expect_silence({}, {"zeta", "omicron", "777", "778", "Sigma"});
}

// The policy belongs to the program that Ana uses and not to her. It filters no rows, so Sigma may
// appear. Tables that it does not list are hidden by `unlisted_tables`, while in tickets only the
// one column is taken away.
TEST_F(HiddenData, IsNotToldToAnAgentClient) {
    person_set(store, "ana@example.com", Texts{"read", "write", "schema", "destructive", "push"}, {});
    policy("client", "client", "chat", R"({"unlisted_tables":"hide","tables":{"memos":{"columns":{}},
        "tickets":{"columns":{"zeta_pay":"hide"}},
        "people":{"columns":{"zeta_pay":"hide","email":{"mask":"email_prefix","args":[2]}}}}})");
    // Has to be set before the calls, because the policy holds for the client 'chat' only.
    client = "chat";
    expect_silence({}, {"zeta", "omicron", "777", "778"});
}

// Without any right even 'people' is a secret. Since only words with zeta_ are excused, a refusal
// may not repeat that name although Ana's own arguments contain it.
TEST_F(HiddenData, IsNotToldToAPersonWithoutRights) {
    person_set(store, "ana@example.com", {}, {});
    expect_silence({}, {"zeta", "omicron", "777", "778", "people", "Sigma"});
}

TEST_F(HiddenData, ComesFromTheProviderOnlyToThoseWhoSeeItsTables) {
    // Of all tables only zeta_leads is hidden, the one that the stream of 'crm' fills. Asking the
    // provider directly would bring the same data past the table.
    person_set(store, "ana@example.com", Texts{"read", "write", "schema"}, Texts{"zeta_leads"});
    const Json crm = {{"connector", "crm"}}, call = {{"connector", "crm"}, {"path", "/leads"}};
    EXPECT_THAT(ask("ana@example.com", "connector_call", call).refusal.value_or(""),
                StartsWith("connector 'crm' reads data that your rights or your access policy keep from you"));
    // Proves that the refusal came before anything was sent, and not after the reply had been
    // read.
    EXPECT_TRUE(provider.requests().empty());
    for (const char* tool :
         {"connector_test", "connector_run", "connector_schedule_request_enable", "connector_publish_request"})
        EXPECT_THAT(ask("ana@example.com", tool, crm).refusal.value_or(""), StartsWith("connector 'crm' reads data"));
    // The address is counted as one that 'crm' reads from, so learning a site is no other way to
    // the same data.
    EXPECT_THAT(ask("ana@example.com", "site_learn_start", {{"site", "https://127.0.0.1/"}}).refusal.value_or(""),
                StartsWith("connector 'crm' reads data"));
    // Checking the connection stays open to Ana, as it brings no rows. The account is asserted for
    // the boss, who sees all tables.
    EXPECT_EQ(ask("ana@example.com", "connection_check", crm).answer["ok"], true);
    EXPECT_EQ(ask("boss@example.com", "connection_check", crm).answer["account"], "omicron");
    // The call is a read, so it answers while somebody holds the writer.
    const WriterLock busy(store, "system");
    EXPECT_EQ(ask("boss@example.com", "connector_call", call).answer["json"]["zeta_owner"], "omicron");
}

// What a member of North may do to reach the row of South, each step an ordinary call.
struct CuriousMember : HiddenData {
    // Ana is a member of North since the base fixture, so the policy applies to her at once. It
    // leaves her the row of Ada, without email and zeta_pay, and hides Sigma, who is in south.
    CuriousMember() {
        person_set(store, "ana@example.com", Texts{"read", "write", "schema", "destructive"}, {});
        policy("team", "team", "North", R"({"tables":{"memos":{"columns":{"id":"allow","text":"allow"}},
            "people":{"rows":"team='north'","columns":{"id":"allow","name":"allow","team":"allow"}}}})");
    }
    // Gives the refusal or else the JSON of the answer, so a test can compare either with one
    // expectation.
    std::string ana(const std::string& tool, const char* arguments) {
        const auto outcome = ask("ana@example.com", tool, *parse_json(arguments));
        return outcome.refusal.value_or(json_text(outcome.answer));
    }
    // For steps that prepare a test. A refusal here fails the test at once with the tool's name,
    // since what follows would then prove nothing.
    void boss(const std::string& tool, const char* arguments) {
        const auto outcome = ask("boss@example.com", tool, *parse_json(arguments));
        EXPECT_EQ(outcome.refusal, std::nullopt) << tool << arguments;
    }
};

TEST_F(CuriousMember, CannotMoveARowIntoTheirSight) {
    // The first row takes a free key, the second the key of Sigma's row. Its id is the text "2"
    // where the column holds integers, so the check has to recognise the key in that form too.
    const auto move =
        R"({"table":"people","key_columns":["id"],"rows":[{"id":5,"team":"north"},{"id":"2","team":"north"}]})";
    EXPECT_EQ(ana("table_upsert", move), "row 1: its key belongs to a row that your access policy does not show you");
    // Row 5 is in north and would be visible, so seeing only row 1 shows that the refusal of the
    // second row undid the first one as well.
    EXPECT_THAT(ana("sql_query", R"({"sql":"SELECT id FROM people"})"), HasSubstr(R"("rows":[[1]])"));
    // The id 5 is still free, which lets the same call succeed when it holds only a visible row
    // and a new one.
    EXPECT_THAT(
        ana("table_upsert", R"({"table":"people","key_columns":["id"],"rows":[{"id":1,"name":"Ada B."},{"id":5}]})"),
        HasSubstr(R"("rows_written":2)"));
}

TEST_F(CuriousMember, AreNotToldHowManyRowsWereImported) {
    boss("file_put", R"({"name":"p.csv","text":"id;name\n7;Eva\n"})");
    // Eva gets no team and so lies outside Ana's rows. If the import were listed for her, its mere
    // presence would tell that rows were added which she does not see.
    boss("import_run", R"({"file":"p.csv","table":"people","key_columns":["id"]})");
    EXPECT_EQ(ask("boss@example.com", "import_list", nullptr).answer["imports"].size(), 1U);
    EXPECT_EQ(ask("ana@example.com", "import_list", nullptr).answer["imports"].size(), 0U);
}

// What a careless agent does: it reads a row, changes one value and writes all of them.
TEST_F(CuriousMember, WritesNoMaskedValueBack) {
    // Row 3 has no name, so there is nothing for the mask to shorten. Below it is written without
    // its name, next to a row that gets a really new one.
    boss("sql_execute", R"({"sql":"INSERT INTO people(id,team) VALUES(3,'north') "})");
    policy("client", "client", "unknown", R"({"tables":{"people":{"columns":{"name":{"mask":"initial"}}}}})");
    // Ana is shown 'A.' for Ada. Accepted, this write would replace the full name by its masked
    // form, and nobody would notice.
    EXPECT_THAT(
        ana("table_upsert", R"({"table":"people","key_columns":["id"],"rows":[{"id":1,"name":"A.","team":"north"}]})"),
        StartsWith("row 0: column 'name' holds what you were shown, and a mask may have made that"));
    EXPECT_THAT(ana("table_upsert", R"({"table":"people","key_columns":["id"],
                    "rows":[{"id":1,"name":"Eva","team":"north"},{"id":3,"team":"north"}]})"),
                HasSubstr(R"("rows_written":2)"));
}

TEST_F(CuriousMember, CannotGrantThemselvesRows) {
    boss("table_define",
         R"({"name":"owners","primary_key":["email","team"],"columns":[{"name":"email"},{"name":"team"}]})");
    boss("table_upsert",
         R"({"table":"owners","key_columns":["email","team"],"rows":[{"email":"ana@example.com","team":"north"}]})");
    // Puts one spec into every stored policy version, without the tools that propose and activate
    // one. From now on the rows of people follow from owners: the entry (ana, north) shows her row
    // 1, and an entry (ana, south) would show her row 2.
    with_writer(store, "system", [](db::Connection& db) {
        db.run("UPDATE _tavro_policy_versions SET spec=?", R"({"scopes":{"mine":{"key":"team",
            "from":"SELECT team FROM main.owners WHERE email=$person.email"}},"tables":{
                "owners":{"columns":{"email":"allow","team":"allow"}},
                "people":{"scope":"mine","bind":"team","columns":{"id":"allow","name":"allow"}}}})");
    });
    // The policy shows her both columns of owners and filters no rows there, so nothing but its
    // use in the scope can be the reason for this refusal. It has to be the same for an upsert, an
    // INSERT and an UPDATE.
    const std::string refusal =
        "refused: 'owners' decides who sees what is kept from you: somebody who sees that writes it";
    EXPECT_EQ(ana("table_upsert", R"({"table":"owners","key_columns":["email","team"],
                  "rows":[{"email":"ana@example.com","team":"south"}]})"),
              refusal);
    EXPECT_EQ(ana("sql_execute", R"({"sql":"INSERT INTO owners VALUES('ana@example.com','south',1,1,1) "})"), refusal);
    EXPECT_EQ(ana("sql_execute", R"({"sql":"UPDATE owners SET team='south'"})"), refusal);
    // Still only row 1, so none of the three attempts widened the scope.
    EXPECT_THAT(ana("sql_query", R"({"sql":"SELECT id FROM people"})"), HasSubstr(R"("rows":[[1]])"));
}

TEST_F(CuriousMember, CannotReadADeletedRowByTakingItsKey) {
    // The key 2 is free after this, so Ana may take it. The history goes on holding the changes of
    // the deleted row under the same key, and a filter that looked only at the present row, now in
    // north, would show her those too.
    boss("sql_execute", R"({"sql":"DELETE FROM people WHERE id=2"})");
    ana("table_upsert", R"({"table":"people","key_columns":["id"],"rows":[{"id":2,"name":"Mine","team":"north"}]})");
    const auto history = ana("table_history", R"({"table":"people"})");
    EXPECT_THAT(history, HasSubstr("Mine"));
    EXPECT_THAT(history, Not(HasSubstr("Sigma")));
}

TEST_F(CuriousMember, CannotLetOthersAnswerWithACheck) {
    // The check finds a row exactly if there is a Sigma. Ana's own run would not see that row, but
    // the boss sees all of them, so the outcome of the boss's run would answer her question.
    ana("check_define", R"({"name":"guess","sql":"SELECT 1 FROM people WHERE name='Sigma'"})");
    boss("check_run", "{}");
    EXPECT_THAT(ana("workspace_health", "{}"), Not(HasSubstr("guess")));
    // The boss is told of the check, which proves that it did run and find something, and that the
    // silence towards Ana is not due to a check without a result.
    EXPECT_THAT(json_text(ask("boss@example.com", "workspace_health", nullptr).answer), HasSubstr("guess"));
}

TEST_F(CuriousMember, LearnsNothingOfColumnsThatTheirRowsLack) {
    boss("table_define",
         R"({"name":"visits","primary_key":["id"],"columns":[{"name":"id"},{"name":"zeta_who","nullable":false}]})");
    // Eve is new and in no team, so the policy of North, which does not list visits, does not
    // apply to her. Only the one column is hidden from her, and she can write to the table.
    policy("client", "client", "unknown", R"({"tables":{"visits":{"columns":{"zeta_who":"hide"}}}})");
    person_set(store, "eve@example.com", Texts{"read", "write"}, {});
    const auto row = *parse_json(R"({"table":"visits","key_columns":["id"],"rows":[{"id":"a"}]})");
    // The row lacks zeta_who, which must not be null. The database's own message would name the
    // column, so she gets a sentence without it.
    EXPECT_EQ(ask("eve@example.com", "table_upsert", row).refusal, "Invalid SQL: the row breaks a rule of the table");
}

// A person whose rights hide a table, and what others made of it.
struct CuriousPerson : CuriousMember {
    // Runs after the constructor of `CuriousMember`, which set up the policy for North. Without
    // memberships that policy no longer reaches Ana, and the hidden table in her rights is the
    // only limit left.
    CuriousPerson() {
        with_writer(store, "system", [](db::Connection& db) { db.batch("DELETE FROM _tavro_team_members"); });
        person_set(store, "ana@example.com", Texts{"read", "write", "schema", "destructive"}, Texts{"zeta_vault"});
    }
};

TEST_F(CuriousPerson, FindsNoCopyBehindAViewThatChanged) {
    // zeta_copy stores rows that came from zeta_vault by way of zeta_kept, so both steps have to
    // be followed to know that they are hidden.
    const auto copy = R"({"sql":"SELECT * FROM zeta_copy"})";
    EXPECT_THAT(ana("sql_query", copy), StartsWith("refused: "));
    EXPECT_EQ(ana("view_define", R"({"name":"zeta_kept","sql":"SELECT 1 AS a"})"),
              "'zeta_kept' exists and is not in your rights: choose another name");
    // By its definition zeta_copy now has nothing to do with zeta_vault, but its stored rows are
    // still the old ones. The refusal has to follow what the rows were made from.
    boss("view_define", R"({"name":"zeta_kept","sql":"SELECT 1 AS a"})");
    EXPECT_THAT(ana("sql_query", copy), StartsWith("refused: "));
    // Only the refresh replaces the stored rows, here by the single value 1, and after that Ana
    // may read them.
    boss("view_refresh", R"({"name":"zeta_copy"})");
    EXPECT_THAT(ana("sql_query", copy), HasSubstr(R"("rows":[[1]])"));
}

TEST_F(CuriousPerson, IsHintedAtNoViewOfAHiddenTable) {
    // Replaces her rights, so zeta_leads is visible now except for one column. A query on an
    // unknown table is answered with names that exist; a view over that column or over zeta_deals
    // must not be among them, while the one for tickets shows that hints are given at all.
    person_set(store, "ana@example.com", Texts{"read"}, Texts{"zeta_deals", "zeta_leads._source_id"});
    EXPECT_THAT(
        ana("sql_query", R"({"sql":"SELECT * FROM nowhere"})"),
        testing::AllOf(HasSubstr("tickets_active"), Not(HasSubstr("zeta_deals")), Not(HasSubstr("zeta_leads_a"))));
}

// The boss recorded a point for zeta_total in the base fixture. Ana can take the name once the
// question is dropped, and the old point, computed from the hidden table, must not come with it.
TEST_F(CuriousPerson, ReadsNoPointsOfAnEarlierQuestion) {
    const auto define = R"({"name":"zeta_total","sql":"SELECT 1 AS value"})";
    EXPECT_EQ(ana("question_define", define), "'zeta_total' exists and is not in your rights: choose another name");
    boss("question_drop", R"({"name":"zeta_total"})");
    ana("question_define", define);
    ana("question_record", R"({"name":"zeta_total"})");
    const auto points = ask("ana@example.com", "question_history", {{"name", "zeta_total"}}).answer["points"];
    // Stops the test on any other number, because the next line reads the first point.
    ASSERT_EQ(points.size(), 1U);
    EXPECT_EQ(points[0]["by"], "ana@example.com");
}

TEST_F(CuriousPerson, ReadsNoHistoryOfAnEarlierTable) {
    boss("table_define", R"({"name":"staff","primary_key":["email"],"columns":[{"name":"email"},{"name":"seat"}]})");
    boss("table_upsert", R"({"table":"staff","key_columns":["email"],"rows":[{"email":"omicron@x.org","seat":"4"}]})");
    // Ana sees staff but not its key column. That is enough to drop the table and to define it
    // anew without email, so that the column hidden from her no longer exists in it.
    person_set(store, "ana@example.com", Texts{"read", "write", "schema", "destructive"}, Texts{"staff.email"});
    ana("table_drop", R"({"table":"staff"})");
    ana("table_define", R"({"name":"staff","columns":[{"name":"seat"}]})");
    // The entries of the first table hold an address as key. If they were taken for those of the
    // new one, the missing column would no longer hide them.
    EXPECT_EQ(ana("table_history", R"({"table":"staff"})"), R"({"table":"staff","changes":[]})");
    // A change made after the new definition is shown, so the history is cut off at the old table
    // and not switched off for the name.
    boss("sql_execute", R"({"sql":"INSERT INTO staff(seat) VALUES('5') "})");
    EXPECT_THAT(ana("table_history", R"({"table":"staff"})"), HasSubstr(R"("seat":"5")"));
}

// Whoever cannot see a table must not find out how it is built, change it, or take it from its owner.
TEST_F(CuriousPerson, CannotTouchWhatTheyDoNotSee) {
    // Whoever creates something learns only that the name is taken, as a free choice of names
    // cannot hide that. Whoever drops something is told that it is not there. The checks run three
    // times below, under changed conditions, and leave nothing changed themselves as long as each
    // is refused.
    const auto expect_closed = [&] {
        const std::string taken = "'zeta_vault' exists and is not in your rights: choose another name";
        EXPECT_EQ(ana("table_define", R"({"name":"zeta_vault","columns":[{"name":"zeta_note","type":"integer"}]})"),
                  taken);
        EXPECT_EQ(ana("table_define", R"({"name":"zeta_view","columns":[{"name":"zeta_note"}]})"),
                  "'zeta_view' exists and is not in your rights: choose another name");
        EXPECT_EQ(ana("view_define", R"({"name":"zeta_vault","sql":"SELECT 1 AS a"})"), taken);
        EXPECT_EQ(ana("table_drop", R"({"table":"zeta_vault"})"),
                  "'zeta_vault' is not a declared object of this space");
        EXPECT_EQ(ana("view_drop", R"({"name":"zeta_view"})"), "'zeta_view' is not a declared object of this space");
        EXPECT_THAT(ana("question_drop", R"({"name":"zeta_total"})"), StartsWith("question 'zeta_total' unknown"));
        EXPECT_EQ(ana("check_define", R"({"name":"zeta_filled","sql":"SELECT 1"})"),
                  "'zeta_filled' exists and is not in your rights: choose another name");
    };
    expect_closed();
    EXPECT_EQ(ana("import_recipe_save", R"({"name":"zeta_monthly","table":"memos"})"),
              "'zeta_monthly' exists and is not in your rights: choose another name");
    // Ana could not use the recipe either: what is to be hidden of such a table is not known yet.
    for (const std::string table : {"zeta_vault", "nothing"})
        EXPECT_THAT(ana("import_recipe_save", fmt::format(R"({{"name":"new","table":"{}"}})", table).c_str()),
                    StartsWith(fmt::format("table '{}' unknown", table)));
    EXPECT_THAT(ana("view_refresh", R"({"name":"zeta_kept"})"), StartsWith("'zeta_kept' is not a persisted view"));

    // What nobody can read any more is nobody's to take over.
    execute("DROP TABLE zeta_vault; CREATE TABLE zeta_vault(id)");
    expect_closed();
    // Her rights hide nothing any more, and membership in North brings the team's policy back. The
    // refusals have to be the same when a policy is what hides the table.
    person_set(store, "ana@example.com", Texts{"read", "write", "schema", "destructive"}, {});
    join_team("North", "ana@example.com");
    expect_closed();
}

// Compares names only: a tool that is added without an entry in the list of calls fails here.
// Whether its arguments get far enough to reveal something is left to whoever writes the entry.
TEST_F(HiddenData, IsSoughtWithEveryTool) {
    std::set<std::string> called;
    for (const auto& call : kCalls) called.insert(call.tool);
    for (const auto& tool : all_tools()) EXPECT_TRUE(called.contains(std::string(tool.name))) << tool.name;
}

}  // namespace
}  // namespace tavro
