/*
 * Drives the connector tools of a test server and compares their answers, the bookkeeping tables
 * and the audit trail after definitions, stream edits, seals, detaches and purges. The base
 * fixture calls the tools as the person in `caller` and reads the outcome back with plain SQL, so
 * switching the caller changes the rights of the calls that follow. A derived fixture adds a row,
 * views, a question and a check on the connector's table, for the tests that take that table away.
 * Stored versions count up with each accepted definition, so a call added in the middle of a test
 * shifts the version numbers expected after it.
 */
#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "base/text.h"
#include "catalog/stream_tables.h"
#include "definitions/connector.h"
#include "remote_mcp/state.h"
#include "support/connector_spec.h"
#include "support/eventually.h"
#include "support/server_state.h"

namespace tavro {
namespace {

using test::connector_spec;
using test::kNobodysAddress;
using test::stream_spec;
using testing::HasSubstr;
using testing::StartsWith;
using Texts = std::vector<std::string>;

// Compared as a whole text, so the refusal has to stay the same whichever table, column or policy
// keeps something back.
const std::string kPartlySeen =
    "connector 'shop' reads data that your rights or your access policy keep from you: somebody who sees all of its "
    "tables does this";

// Makes a complete specification, not an addition: a stream of the previous version that is not in
// the list counts as dropped, and its table is released.
Json with_streams(std::vector<Json> streams) { return {{"base_url", kNobodysAddress}, {"streams", streams}}; }

// The tools that change connectors, called as agents call them.
struct Definitions : testing::Test, test::Server {
    // The empty last list is the one that `become_ana` calls hidden. This person holds the rights
    // in `kRights` and has nothing kept from them, so a refusal comes from the request itself
    // until a test changes the caller.
    Definitions() {
        caller = "boss@example.com";
        person_set(store, caller, Texts(kRights.begin(), kRights.end()), {});
    }

    // A success is a JSON object and a refusal is plain text, so the first character tells them
    // apart. ASSERT_THAT leaves just this helper: the test is marked as failed, but its body goes
    // on.
    void must(const std::string& tool, const char* arguments) { ASSERT_THAT(told(tool, arguments), StartsWith("{")); }
    // The answer is an object when the definition is stored and a string when it is refused, which
    // is why tests either index it or compare it with a text.
    Json define(const Json& spec, const std::string& name = "shop") {
        return call("connector_define", {{"name", name}, {"spec", spec}, {"description", "The shop"}});
    }
    // Works on 'shop' alone, so a test has to define that connector first.
    Json set_stream(const Json& stream) {
        return call("connector_stream_set", {{"connector", "shop"}, {"stream", stream}});
    }
    // With `confirm` false the tool only previews. A confirmed detach, even a purge, leaves the
    // connector itself listed; `remove` takes it along.
    Json detach(const char* mode, const Json& confirm = true) {
        return call("connector_detach", {{"connector", "shop"}, {"mode", mode}, {"confirm", confirm}});
    }
    // With 'keep' this is refused as long as the connector still has tables, so either detach with
    // 'purge' first or pass 'purge' here.
    Json remove(const char* mode, bool confirm = true) {
        return call("connector_detach",
                    {{"connector", "shop"}, {"mode", mode}, {"remove", true}, {"confirm", confirm}});
    }

    // Gives `name=owner` pairs sorted by name, without views. A table that nobody owns shows as
    // `old=`, and an archive as `items=detached:shop/items`.
    std::string owners() {
        return rows("SELECT name||'='||coalesce(owner,'') FROM _tavro_tables WHERE kind='table' ORDER BY name");
    }
    // Sorted by id, so the entries appear in the order in which they were written.
    std::string audit(const std::string& tool) {
        return rows("SELECT outcome||':'||summary FROM _tavro_audit WHERE tool='" + tool + "' ORDER BY id");
    }

    // Lasts for the rest of the test or until the next call, which replaces both the rights and
    // the hidden names. `hidden` takes whole tables ('items') and single columns ('items.name').
    void become_ana(const Texts& hidden, const Texts& rights = {"read", "write", "schema", "destructive"}) {
        caller = "ana@example.com";
        person_set(store, caller, rights, hidden);
    }

    // The key of the cached token. Its connector and connection have to match the rows that
    // `sign_in` writes, or the two halves of `sign_in_state` would speak of different accounts.
    const ConnectionKey account{"default", "shop", "eu"};
    // Secrets, a check, a pending sign-in and a token, of the shop and of a neighbour.
    void sign_in() {
        // OR REPLACE lets a loop sign in again whether or not the round before lost its rows. The
        // rows of 'other' are there to show that forgetting one connector's secrets spares its
        // neighbour.
        execute(
            R"(INSERT OR REPLACE INTO _tavro_connector_secrets VALUES('shop','eu','{"key":"k"}'),('other','eu','{}');
               INSERT OR REPLACE INTO _tavro_connections(connector,connection,label,check_ok) VALUES('shop','eu','EU',1);
               INSERT OR REPLACE INTO _tavro_oauth_states(state,connector,connection,expires_at) VALUES('s1','shop','eu',''),('s2','other','eu','');)");
        // Fills the cache without a network call, and the latest possible deadline keeps the token
        // from running out during the test.
        const auto request = [](std::stop_token) { return AccessToken{"t", Deadline::max()}; };
        state.providers.connectors.tokens.renew({account, {}, request}, {});
    }
    // Secrets, pending sign-ins and check results are stored in tables, the token is held by the
    // running server. Reading both shows a sign-out that clears one and leaves the other.
    std::string sign_in_state() {
        const bool token = state.providers.connectors.tokens.cached(account).has_value();
        return rows(
                   "SELECT 'secrets:'||connector FROM _tavro_connector_secrets UNION "
                   "SELECT 'state:'||connector FROM _tavro_oauth_states UNION "
                   "SELECT label||':'||coalesce(check_ok,'') FROM _tavro_connections") +
               (token ? " token" : "");
    }
    // The words stand in the order in which the UNION yields them, capitals before small letters,
    // with the token added last.
    static constexpr auto kSignedIn = "EU:1 secrets:other secrets:shop state:other state:shop token";
    // The connection and its label outlive a sign-out; what goes is the result of its check
    // ('EU:1' becomes 'EU:'), along with the secrets, the pending sign-in and the token.
    static constexpr auto kSignedOut = "EU: secrets:other state:other";
};

// Follows two tables through three versions: 'items', which the connector makes, and 'old', which
// was there before. The first is sealed and becomes an archive when its stream goes, the second
// merely gains and loses an owner.
TEST_F(Definitions, CreateExtendReleaseAndReattachTables) {
    must("table_define", R"({"name":"old","primary_key":["id"],"columns":[{"name":"id"}]})");
    auto answer = define(with_streams({stream_spec("items"), stream_spec("old")}));
    // `next` is advice in prose; without it the rest can be compared as a whole.
    answer.erase("next");
    EXPECT_EQ(answer, *parse_json(R"json({"connector":"shop","version":1,"secrets_missing":[],"tables":[
        {"stream":"items","table":"items","owner":"connector:shop/items","action":"created (sealed)"},
        {"stream":"old","table":"old","owner":"connector:shop/old",
         "action":"owner recorded (plain legacy table: `table_seal` to seal it)"}],"tables_released":[]})json"));
    // This row has to survive the archive and the re-attachment below.
    execute("INSERT INTO items(id,_source_id) VALUES('1','1')");

    // Version 2 names neither of the two earlier streams, so both tables are released, each in its
    // own way.
    EXPECT_EQ(define(with_streams({stream_spec("orders")}))["tables_released"], *parse_json(R"json([
        {"table":"items","was":"connector:shop/items","now":"kept as a read-only archive (detached)"},
        {"table":"old","was":"connector:shop/old","now":"owner cleared (plain table)"}])json"));
    EXPECT_EQ(owners(), "items=detached:shop/items old= orders=connector:shop/orders");

    // The returning stream also maps a new column, `price`. The archived row must be there still
    // and read NULL in it.
    answer = define(with_streams({stream_spec("items", R"({"mapping":{"price":"p"}})"), stream_spec("orders")}));
    EXPECT_EQ(answer["tables"][0]["action"], "re-attached (archive restored, writable by the stream again)");
    EXPECT_EQ(answer["tables"][1]["action"], "unchanged");
    EXPECT_EQ(rows("SELECT id FROM items_active WHERE price IS NULL"), "1");
    // count(column) skips NULL, so 0 means that no table still carries the mark of a detachment.
    EXPECT_EQ(rows("SELECT count(detached_at) FROM _tavro_tables"), "0");
    EXPECT_EQ(rows("SELECT version||saved_by FROM _tavro_connector_versions WHERE version>2"), "3boss@example.com");
    EXPECT_THAT(audit("connector_define"), StartsWith("ok:shop v1 ok:shop v2 ok:shop v3"));
}

// In each case the first stream is fine and the second is not, apart from the pair that clashes
// with itself. Nothing of the good stream may remain, which the unchanged owners show at the end.
TEST_F(Definitions, KeepOneOwnerPerTableAndStoreNothingOfARefusedVersion) {
    must("table_define", R"({"name":"loaded","primary_key":["id"],"columns":[{"name":"id"}]})");
    must("import_recipe_save", R"({"name":"monthly","table":"loaded","key_columns":["id"]})");
    must("view_define", R"({"name":"late_active","sql":"SELECT 1 AS a"})");
    define(with_streams({stream_spec("gone"), stream_spec("theirs")}), "other");
    // Dropping 'gone' from the second version turns its table into the archive that one of the
    // cases below runs into.
    define(with_streams({stream_spec("theirs")}), "other");
    define(connector_spec(kNobodysAddress, R"({"semver":"1.0.0"})"));
    const auto before = owners();

    // A table name can be taken by a stream of the same version, another connector, an import
    // recipe, an archive or an earlier stream of this connector. 'late' is free itself, but a
    // table comes with a view of its active rows, and 'late_active' is in use.
    for (const auto& [table, expected] : std::vector<std::pair<std::string, std::string>>{
             {"fresh", "streams fresh and second both name the table 'fresh'"},
             {"theirs", "stream second: the table 'theirs' is already filled by other/theirs"},
             {"loaded", "stream second: the table 'loaded' belongs to the import recipe 'monthly'"},
             {"gone", "stream second: 'gone' is the read-only archive of the detached tool other/gone"},
             {"items", "stream second: 'items' already belongs to connector:shop/items"},
             {"late", "'late_active' exists already"}}) {
        auto second = stream_spec("second");
        second["target_table"] = table;
        EXPECT_THAT(define(with_streams({stream_spec("fresh"), second})).get<std::string>(), StartsWith(expected));
    }
    EXPECT_EQ(define(connector_spec(kNobodysAddress, R"({"semver":"0.9.0"})")),
              "semver: 0.9.0 is lower than the previous 1.0.0");
    // Makes the write to the version history fail, so that what the same change did before or
    // after it has to be undone as well.
    execute("CREATE TRIGGER full BEFORE INSERT ON _tavro_connector_versions BEGIN SELECT raise(ABORT,'full'); END");
    sign_in();
    // The new address alone would make the connector forget its secrets. That the sign-in is
    // intact afterwards shows that the forgetting is rolled back together with the tables and the
    // version.
    EXPECT_EQ(define(test::changed(with_streams({stream_spec("fresh")}), R"({"base_url":"https://203.0.113.9"})")),
              "database: full");
    EXPECT_EQ(owners(), before);
    EXPECT_EQ(sign_in_state(), kSignedIn);
    EXPECT_EQ(rows("SELECT version FROM _tavro_connectors WHERE name='shop'"), "1");
}

// The type of a column is settled when the table is made. A later version may fill the column from
// another field, but it may not declare another type, neither while the table is attached nor when
// it comes back from the archive.
TEST_F(Definitions, KeepTheTypeOfAStoredColumn) {
    const auto typed = [&](const char* type, const char* mapping = R"({"size":"size"})") {
        const Json changes = {{"mapping", *parse_json(mapping)}, {"types", {{"size", type}}}};
        return with_streams({stream_spec("items", json_text(changes))});
    };
    const auto refused = StartsWith("stream items: the column 'size' of 'items' is of the type integer, and");
    define(typed("integer"));
    EXPECT_THAT(define(typed("real")).dump(), HasSubstr("'size' of 'items' is of the type integer"));
    EXPECT_THAT(text_or_empty(define(typed("text"))), refused);
    EXPECT_EQ(rows("SELECT version FROM _tavro_connectors"), "1");
    // Mapping `size` from another field and adding the column `more` are both allowed, and the
    // table still counts as unchanged.
    EXPECT_EQ(define(typed("integer", R"({"size":"s","more":"m"})"))["tables"][0]["action"], "unchanged");

    detach("keep");
    EXPECT_THAT(text_or_empty(define(typed("text"))), refused);
    define(typed("integer"));

    // Earlier builds stored the definition and left the table as it was.
    execute("UPDATE _tavro_connectors SET spec=replace(spec, '\"integer\"', '\"real\"')");
    // The accepted versions so far are integer, the new mapping and the re-attachment, so this is
    // 4. The stored definition says real while the column is integer: sending that same definition
    // again is accepted, a third type is refused with the column's actual type.
    EXPECT_EQ(member(define(typed("real")), "version"), 4);
    EXPECT_THAT(text_or_empty(define(typed("text"))), refused);
}

TEST_F(Definitions, RefuseNamesRightsAndThePersonsOwnSignIn) {
    EXPECT_THAT(told("connector_define", R"({"name":"a","spec":{"auth":{"kind":"mcp_oauth"}}})"),
                StartsWith("auth.kind mcp_oauth is made when a person signs in"));
    EXPECT_THAT(told("connector_define", R"({"name":"A"})"), StartsWith("connector name: a-z"));
    // Refused definitions are audited too, with the connector's name as the summary.
    EXPECT_EQ(audit("connector_define"), "refused:a refused:A");
    EXPECT_EQ(told("connector_get", R"({"name":"a"})"), "unknown connector 'a': `connector_list`");

    // With 'schema' alone, a purge or a removal is refused for want of 'destructive', while a
    // plain detach gets as far as the check of its mode. Modes are case-sensitive, so 'Keep' is
    // not 'keep'.
    become_ana({}, {"schema"});
    for (const char* request : {R"({"mode":"purge"})", R"({"remove":true})"})
        EXPECT_THAT(told("connector_detach", request), StartsWith("right 'destructive' missing"));
    EXPECT_THAT(told("connector_detach", R"({"mode":"Keep"})"), StartsWith("mode: keep (default"));
    EXPECT_THAT(told("connector_get", "{}"), StartsWith("right 'read' missing"));
    become_ana({}, {"read", "write", "destructive"});
    // The arguments are empty on purpose: the missing right has to be reported before a missing
    // argument is.
    for (const auto* tool : {"connector_define", "connector_stream_set", "connector_stream_remove", "connector_detach",
                             "connector_scaffold", "table_seal"})
        EXPECT_THAT(told(tool, "{}"), StartsWith("right 'schema' missing")) << tool;
}

// A key that no definition has is refused instead of ignored, since a misspelt setting would
// otherwise seem to be in force. The answer gives the path of the key and, where one is close, the
// key that was probably meant.
TEST_F(Definitions, RefuseWhatNoDefinitionHas) {
    // `test::changed` merges nested objects, so a change to `auth` below keeps the kind bearer and
    // is judged by what that kind takes.
    const auto spec = connector_spec(kNobodysAddress, R"({"secrets":[{"name":"key"}],
        "auth":{"kind":"bearer","secret":"key"},"auth_check":{"path":"/me"}})");
    for (const auto& [changes, refusal] : std::vector<std::pair<const char*, std::string>>{
             {R"({"headers":{}})", "headers: unknown: nothing was done. `client_headers` was probably meant"},
             {R"({"ratelimit":{}})", "ratelimit: unknown: nothing was done. `rate_limit` was probably meant"},
             {R"({"per_minute":9})",
              "per_minute: unknown: nothing was done. `rate_limit.per_minute` was probably meant"},
             {R"({"version":"1.0.0"})", "version: unknown: nothing was done. Known here: name"},
             {R"({"webhooks":[]})", "webhooks: unknown: nothing was done. Known here: name, base_url, mcp_url, "},
             {R"({"auth":{"header":"X"}})", "auth.header: unknown for kind bearer, which takes secret"},
             {R"({"auth":{"secert":"X"}})",
              "auth.secert: unknown for kind bearer, which takes secret: `secret` was probably meant"},
             {R"({"auth_check":{"okStatus":[200]}})",
              "auth_check.okStatus: unknown: nothing was done. `ok_status` was"},
             {R"({"secrets":[{"name":"key","lable":"Key"}]})",
              "secrets[0].lable: unknown: nothing was done. `label` was"},
             {R"({"streams":{"items":{}}})", "streams: at least one {name, code"},
             {R"({"streams":[{"nmae":"items"}]})", "streams[0].nmae: unknown: nothing was done. `name` was"}})
        EXPECT_THAT(text_or_empty(define(test::changed(spec, changes))), StartsWith(refusal));

    define(spec);
    // The same strictness for a single stream, down to its parameters. A right name in the wrong
    // place counts as well: `cursor_field` belongs under `incremental`.
    for (const auto& [changes, refusal] : std::vector<std::pair<const char*, std::string>>{
             {R"({"delete_flag":"name"})", "stream items.delete_flag: unknown: nothing was done. `deleted_flag` was"},
             {R"({"cursor_field":"id"})",
              "stream items.cursor_field: unknown: nothing was done. `incremental.cursor_field` was"},
             {R"({"schedule":{"minutes":9}})",
              "stream items.schedule.minutes: unknown: nothing was done. `every_minutes` was"},
             {R"({"write":{"create":"c","idempotent":true}})",
              "stream items.write.idempotent: unknown: nothing was done"},
             {R"({"params":{"q":{"kind":"text"}}})",
              "stream items.params.q.kind: unknown: nothing was done. Known here: type, description, required"}})
        EXPECT_THAT(text_or_empty(set_stream(stream_spec("items", changes))), StartsWith(refusal));
    // Still 1, so neither loop stored anything: an accepted change before or after the one good
    // definition would have raised the number.
    EXPECT_EQ(rows("SELECT version FROM _tavro_connectors"), "1");
}

// Unknown keys that are already in the stored specification may come back, so an agent can send
// what it was shown. They are dropped on that occasion, and an unknown key that was not stored is
// still refused.
TEST_F(Definitions, TakeBackWhatAnEarlierBuildStored) {
    define(connector_spec());
    const auto shown = [&] { return call("connector_get", {{"name", "shop"}})["spec"]; };
    const auto first = shown();
    // Written past the tools, which would refuse these keys, at three depths: the top level,
    // `auth` and a stream.
    execute(
        R"(UPDATE _tavro_connectors SET spec=json_set(spec, '$.headers', json('{"A":"b"}'), '$.webhooks', json('[]'),
        '$.auth.scope', 'all', '$.streams[0].delete_flag', 'name'))");
    auto sent_back = shown();
    ASSERT_EQ(sent_back["streams"][0]["delete_flag"], "name");
    // Now the stream holds one unknown key that is stored and one that is new. The refusal has to
    // name the new one.
    sent_back["streams"][0]["deletedflag"] = "name";
    EXPECT_THAT(text_or_empty(define(sent_back)), StartsWith("stream items.deletedflag: unknown"));
    // Setting one stream saves the whole specification, so the unknown keys outside that stream go
    // too, and what is shown equals the first version again.
    EXPECT_EQ(member(set_stream(shown()["streams"][0]), "version"), 2);
    EXPECT_EQ(shown(), first);
}

// Secrets stay as long as they go to the same scheme, host and port. If a new version would send
// them elsewhere they are forgotten and have to be entered again.
TEST_F(Definitions, BindSecretsToTheOriginsThatTheyWereEnteredFor) {
    const auto first = connector_spec(kNobodysAddress, R"({"secrets":[{"name":"key"}],"auth":{"kind":"login_exchange",
        "login_url":"https://203.0.113.8/in","body":{},"token_path":"t","user_secret":"key","password_secret":"key"}})");
    // 443 is the port that https implies, so naming it and adding a path leaves the origin as it
    // was, while 8443 makes another one. Changing the kind to bearer counts too: the key would go
    // to the base address instead of the login address.
    for (const auto& [changes, kept] : std::vector<std::pair<const char*, bool>>{
             {R"({"base_url":"https://203.0.113.7:443/v2"})", true},
             {R"({"auth":{"kind":"bearer","secret":"key"}})", false},
             {R"({"base_url":"https://203.0.113.7:8443"})", false},
             {R"({"auth":{"login_url":"https://203.0.113.9/in"}})", false},
             {R"({"base_url":null,"mcp_url":"https://203.0.113.9","auth":{"kind":"bearer","secret":"key"}})", false},
             {R"({"auth":{"kind":"oauth2","grant":"client_credentials","token_url":"https://203.0.113.9",
                  "client_id_secret":"key","client_secret_secret":"key"}})",
              false}}) {
        // Defining comes before signing in, because going back to the first version may itself
        // forget the secrets of the round before.
        define(first);
        sign_in();
        auto next = test::changed(first, changes);
        // A merge would leave the fields of the old kind in `auth`, where the new kind does not
        // know them, so a change that names a kind replaces the object whole.
        if (const auto auth = parse_json(changes)->value("auth", Json()); auth.contains("kind")) next["auth"] = auth;
        const auto answer = define(next);
        EXPECT_EQ(sign_in_state(), kept ? kSignedIn : kSignedOut) << changes;
        EXPECT_EQ(json_text(answer["secrets_missing"]), kept ? "[]" : R"(["key"])") << changes;
        EXPECT_EQ(answer["next"].get<std::string>().starts_with("the address or"), !kept) << changes;
    }
}

// For an MCP server the path counts as well as the origin, unlike a base address, whose path may
// change without loss.
TEST_F(Definitions, ForgetSecretsThatAnMcpServerWouldGetAtAnotherPath) {
    const auto server = connector_spec(kNobodysAddress, R"({"base_url":null,"mcp_url":"https://203.0.113.7/mcp",
        "secrets":[{"name":"key"}],"auth":{"kind":"bearer","secret":"key"}})");
    define(server);
    sign_in();
    // Bearer and header carry the same secret to the same address, so this change keeps it.
    define(test::changed(server, R"({"auth":{"kind":"header"}})"));
    EXPECT_EQ(sign_in_state(), kSignedIn);
    define(test::changed(server, R"({"mcp_url":"https://203.0.113.7/invoices/7/pay"})"));
    EXPECT_EQ(sign_in_state(), kSignedOut);
}

// Here the hosts that receive secrets stay the same and the way of signing in changes. Secrets are
// kept only where the same ones would go to the same place in the same manner.
TEST_F(Definitions, ForgetSecretsThatAnotherSignInWouldCarryOff) {
    const auto base = connector_spec(kNobodysAddress, R"({"secrets":[{"name":"id"},{"name":"key"}]})");
    // A complete `auth` for each kind, without the kind itself. The short texts in the table below
    // are merged into these.
    const Json by_kind = *parse_json(R"({"bearer":{"secret":"key"},"header":{"secret":"key"},
        "oauth2":{"grant":"authorization_code","client_id_secret":"id","client_secret_secret":"key",
            "token_url":"https://203.0.113.7/token","authorize_url":"https://203.0.113.9/in"},
        "login_exchange":{"login_url":"https://203.0.113.7/in","body":{},"token_path":"t","user_secret":"id",
            "password_secret":"key"}})");
    // With authorization_code, the scopes and the page where a person signs in may change, but the
    // token address, the grant and the choice of secrets may not. With client_credentials even new
    // scopes cost the secrets. For login_exchange, what shapes the request counts (address, body,
    // form, headers, which secret is the password), while `token_path` and `prefix` do not.
    for (const auto& [before, after, kept] : std::vector<std::tuple<const char*, const char*, bool>>{
             {"{}", R"({"scopes":"read","authorize_url":"https://203.0.113.9/v2"})", true},
             {"{}", R"({"token_url":"https://203.0.113.7/invoices/7/pay"})", false},
             {"{}", R"({"grant":"client_credentials"})", false},
             {"{}", R"({"client_id_secret":"key"})", false},
             {R"({"grant":"client_credentials"})", "{}", false},
             {R"({"grant":"client_credentials"})", R"({"grant":"client_credentials","scopes":"pay"})", false},
             {R"({"kind":"bearer"})", R"({"kind":"header"})", true},
             {R"({"kind":"bearer"})", "{}", false},
             {R"({"kind":"bearer"})", R"({"kind":"login_exchange"})", false},
             {R"({"kind":"login_exchange","password_secret":"id"})", R"({"kind":"login_exchange"})", false},
             {R"({"kind":"login_exchange"})", R"({"kind":"login_exchange","body":{"p":"{password}"}})", false},
             {R"({"kind":"login_exchange"})", R"({"kind":"login_exchange","form":true})", false},
             {R"({"kind":"login_exchange"})", R"({"kind":"login_exchange","login_headers":{"X-Pay":"7"}})", false},
             {R"({"kind":"login_exchange"})",
              R"({"kind":"login_exchange","login_url":"https://203.0.113.7/invoices/7/pay"})", false},
             {R"({"kind":"login_exchange"})", R"({"kind":"login_exchange","token_path":"data.t","prefix":""})",
              true}}) {
        const auto define_with = [&](const char* auth) {
            auto spec = base;
            // A text without a kind stands for oauth2, so '{}' is the unchanged oauth2 sign-in.
            const std::string kind = parse_json(auth)->value("kind", "oauth2");
            spec["auth"] = test::changed(by_kind.at(kind), auth);
            spec["auth"]["kind"] = kind;
            // A refused definition leaves the sign-in as it was and would pass for one that kept
            // the secrets, so acceptance is checked here.
            EXPECT_TRUE(define(spec).is_object()) << auth;
        };
        define_with(before);
        sign_in();
        define_with(after);
        EXPECT_EQ(sign_in_state(), kept ? kSignedIn : kSignedOut) << before << after;
    }
}

// Changing one stream needs the stored specification, so it fails when that cannot be parsed. A
// whole new definition goes through and continues the version count, but with nothing to compare
// the addresses with, the secrets are forgotten.
TEST_F(Definitions, ReplaceADamagedOneWithoutItsSecrets) {
    define(connector_spec());
    sign_in();
    execute("UPDATE _tavro_connectors SET spec='{'");
    EXPECT_EQ(set_stream(stream_spec("orders")), "stored specification unreadable");
    EXPECT_EQ(member(define(connector_spec()), "version"), 2);
    EXPECT_EQ(sign_in_state(), kSignedOut);
}

TEST_F(Definitions, ChangeOneStream) {
    define(connector_spec());
    EXPECT_EQ(set_stream(stream_spec("orders")), *parse_json(R"({"connector":"shop","version":2,"action":"added",
        "streams":["items","orders"],
        "next":"the dry run of this version starts again: `connector_test`, then `connector_run(dry_run=true)`"})"));
    // The history may be ahead of the connector's own row.
    execute("INSERT INTO _tavro_connector_versions(name,version) VALUES('shop',7)");
    // The next version follows the highest one known: the row says 2, the history says 7, so this
    // is 8. The replaced stream keeps its place in front of 'orders'.
    const auto replaced = set_stream(stream_spec("items", R"({"code":"y"})"));
    EXPECT_EQ(replaced["streams"], Json({"items", "orders"}));
    const auto stored = call("connector_get", {{"name", "shop"}});
    EXPECT_EQ(stored["spec"]["streams"][0]["code"], "y");
    // Setting a stream sends no description, so the earlier one has to be carried over.
    EXPECT_EQ(stored["description"], "The shop");

    // Taking a stream out treats its table like a detach with 'keep': it remains as an archive.
    must("connector_stream_remove", R"({"connector":"shop","stream":"items"})");
    EXPECT_EQ(owners(), "items=detached:shop/items orders=connector:shop/orders");
    EXPECT_EQ(told("connector_stream_remove", R"({"connector":"shop"})"), "unknown stream ''");
    EXPECT_THAT(told("connector_stream_remove", R"({"connector":"shop","stream":"orders"})"),
                StartsWith("a connector keeps at least one stream"));
    EXPECT_THAT(told("connector_stream_set", R"({"connector":"shop"})"), StartsWith("`stream` (the stream to add"));
    EXPECT_THAT(told("connector_stream_set", R"({"connector":"shop","stream":{}})"), StartsWith("stream name: a-z"));
    // A removal is recorded under `connector_stream_set` too, as version 9. The refused calls
    // above leave no entry here, unlike refused definitions.
    EXPECT_EQ(audit("connector_stream_set"), "ok:shop v2 added ok:shop v8 replaced ok:shop v9 removed");
}

// 'localhost' is a name that would have to be looked up, and the stop is raised beforehand. The
// base address and the login address are both tried, since each is looked up.
TEST_F(Definitions, LookUpNoHostOnceTheServerStops) {
    state.stop.raise();
    for (const auto* changes : {R"({"base_url":"https://localhost"})",
                                R"({"auth":{"kind":"login_exchange","login_url":"https://localhost"}})"})
        EXPECT_EQ(define(connector_spec(kNobodysAddress, changes)), "the request was cancelled") << changes;
}

// The default address gets past the step that the test above stops at, so here the stop takes
// effect later, and still neither a table nor a connector may be left behind.
TEST_F(Definitions, MakeNoTableOnceTheServerStops) {
    state.stop.raise();
    EXPECT_EQ(define(connector_spec()), "cancelled");
    EXPECT_EQ(owners() + rows("SELECT name FROM _tavro_connectors"), "");
}

// The limit applies to saving, not to running: a connector that is stored with more streams goes
// on working, but cannot be saved again as it is.
TEST_F(Definitions, TakeNoMoreThan200StreamsButRunAStoredOneThatHasMore) {
    const auto refusal = "the connector has 201 streams: one connector can have at most 200";
    // Only this stream is run, so it alone needs working code. It emits one record, hence the one
    // row written at the end.
    std::vector<Json> streams = {stream_spec("items", R"({"code":"function run(ctx) { ctx.emit({id: 1}); }"})")};
    define(with_streams(streams));
    while (streams.size() < 201) streams.push_back(stream_spec("s" + std::to_string(streams.size())));
    EXPECT_EQ(define(with_streams(streams)), refusal);

    // The tools refuse 201 streams, so they are put into the stored specification directly.
    with_writer(store, "system", [&](db::Connection& db) {
        db.run("UPDATE _tavro_connectors SET spec=json_set(spec,'$.streams',json(?))", Json(streams));
    });
    // The last stream is in the stored list already. Replacing it leaves the count at 201, and
    // that is refused just like an addition.
    EXPECT_EQ(set_stream(streams.back()), refusal);
    EXPECT_EQ(member(call("connector_run", {{"connector", "shop"}, {"stream", "items"}}), "rows_written"), 1);
}

// Each edit reads the specification, changes it and stores it. If two of them started from the
// same version, one stream would be lost.
TEST_F(Definitions, LoseNoStreamToParallelEdits) {
    define(connector_spec());
    {
        // The threads are joined when this block ends, so the list below is read after the last
        // edit.
        std::vector<std::jthread> agents;
        for (int i = 0; i < 8; ++i)
            agents.emplace_back([this, i] { set_stream(stream_spec("s" + std::to_string(i))); });
    }
    const auto listed = call("connector_list", nullptr)["connectors"][0];
    // One definition and eight edits make version 9, and 'items' with s0 to s7 makes nine streams.
    EXPECT_EQ(listed["version"], 9);
    EXPECT_EQ(listed["streams"].size(), 9U);
}

// A cursor says how far a table has been filled, so it is worth nothing for another table or a new
// one. The names differ in the underscore on purpose: it is a wildcard in LIKE, and a careless
// pattern for 'a_b' would also hit 'axb'.
TEST_F(Definitions, ForgetTheCursorWhenTheTableIsAnotherOne) {
    const auto stream = [](const char* name, std::string_view changes = "{}") {
        return test::changed(stream_spec(name, R"({"incremental":{"cursor_field":"id"}})"), changes);
    };
    const auto spec = with_streams({stream("a_b"), stream("axb")});
    // Puts back the progress that earlier steps took away and leaves alone what is still there. A
    // stream has one entry for itself and one for each connection, after an '@'.
    const auto advance = [&] {
        execute(
            "INSERT OR IGNORE INTO _tavro_watermarks(source,name) "
            "VALUES('shop','a_b'),('shop','a_b@eu'),('shop','axb@eu'),('other','a_b');"
            "INSERT OR IGNORE INTO _tavro_connector_state(connector,stream,connection) VALUES('shop','a_b','eu')");
    };
    const auto progress = [&] {
        return rows("SELECT source||'/'||name FROM _tavro_watermarks UNION SELECT 'state' FROM _tavro_connector_state");
    };
    define(spec);
    advance();
    // The archive is the same table when it is attached again, so the progress remains.
    detach("keep");
    define(spec);
    EXPECT_EQ(progress(), "other/a_b shop/a_b shop/a_b@eu shop/axb@eu state");

    // Another target table: the progress of this stream goes, with and without a connection, while
    // the similar name and the neighbour's stream of the same name keep theirs.
    set_stream(stream("a_b", R"({"target_table":"newer"})"));
    EXPECT_EQ(progress(), "other/a_b shop/axb@eu");
    advance();
    // Going back to the first table is a change of table as well.
    define(spec);
    EXPECT_EQ(progress(), "other/a_b shop/axb@eu");

    advance();
    // The change is noticed even if the stream was away in between.
    must("connector_stream_remove", R"({"connector":"shop","stream":"a_b"})");
    set_stream(stream("a_b", R"({"target_table":"newer"})"));
    EXPECT_EQ(progress(), "other/a_b shop/axb@eu");

    define(spec);
    advance();
    // The progress of 'axb' outlives the purge and goes when the last definition makes its table
    // anew. That of 'a_b' is gone once `table_define` has made a table of this name.
    detach("purge");
    must("table_define", R"({"name":"a_b","primary_key":["id"],"columns":[{"name":"id"}]})");
    EXPECT_EQ(progress(), "other/a_b shop/axb@eu");
    define(spec);
    EXPECT_EQ(progress(), "other/a_b");
}

// Goes through the conditions for sealing one by one: a stream names the table, the stream maps
// its columns, and the key is unique among the rows that are there.
TEST_F(Definitions, SealAnOldTable) {
    must("table_define",
         R"({"name":"items","columns":[{"name":"shelf","type":"integer"},{"name":"name"},{"name":"note"}]})");
    // Two equal rows, so the key of shelf and name that the stream uses occurs twice.
    execute("INSERT INTO items(shelf,name) VALUES(1,'x'),(1,'x')");
    // null takes the mapping of `id` out of the default stream; the key is made of two mapped
    // columns instead.
    const auto stream = stream_spec("items", R"({"mapping":{"id":null,"shelf":"s"},"key_columns":["shelf","name"]})");
    EXPECT_THAT(told("table_seal", R"({"table":"items"})"), StartsWith("no connector stream names 'items'"));
    define(with_streams({stream}));
    EXPECT_THAT(told("table_seal", R"({"table":"items"})"), HasSubstr("columns the stream does not map: note. "));
    set_stream(test::changed(stream, R"({"mapping":{"note":"n"}})"));
    // Both rows would get the same source id. The failed attempt must leave the table as it was,
    // so that deleting one row is enough to go on.
    EXPECT_THAT(told("table_seal", R"({"table":"items"})"), StartsWith("database: UNIQUE constraint failed"));
    execute("DELETE FROM items WHERE id=2");
    const auto history = rows("SELECT count(*) FROM _tavro_history");
    // Two inserts and one delete.
    EXPECT_EQ(history, "3");

    EXPECT_THAT(told("table_seal", R"({"table":"items"})"),
                StartsWith(R"({"table":"items","sealed":true,"owner":"connector:shop/items","columns_added":["_)"));
    // The source id is the JSON array of the key values, [1,"x"]. After it come the connection
    // 'default' and the 1 of a true comparison: rows from before the seal count as seen when they
    // were loaded.
    EXPECT_EQ(rows("SELECT _source_id||_connection||(_seen_at=_loaded_at) FROM items_active"), R"([1,"x"]default1)");
    // Filling the new columns is no change of the data, so sealing adds nothing to the history.
    EXPECT_EQ(rows("SELECT count(*) FROM _tavro_history"), history);
    EXPECT_TRUE(table_keyed_by_connection(*store_reader(store), "items"));
    EXPECT_THAT(told("sql_execute", R"({"sql":"DELETE FROM items"})"), HasSubstr("sealed"));
    // The seal binds the SQL tool, not the server's own writes, and those are still recorded in
    // the history.
    execute("UPDATE items SET note='n'");
    EXPECT_NE(rows("SELECT count(*) FROM _tavro_history"), history);
    EXPECT_THAT(told("table_seal", R"({"table":"items"})"), HasSubstr("already sealed"));
    EXPECT_THAT(told("table_seal", R"({"table":"items_active"})"), StartsWith("'items_active' is a view"));
    EXPECT_EQ(audit("table_seal"), "ok:items");
}

// With `connection_in_key` off, the source id alone is the key.
TEST_F(Definitions, SealATableWhoseKeyHasNoConnection) {
    must("table_define", R"({"name":"items","primary_key":["id"],"columns":[{"name":"id","type":"integer"}]})");
    execute("INSERT INTO items(id) VALUES(42)");
    define(with_streams({stream_spec("items", R"({"connection_in_key":false})")}));
    must("table_seal", R"({"table":"items"})");
    EXPECT_FALSE(table_keyed_by_connection(*store_reader(store), "items"));
    // SQLite accepts this conflict clause only if a unique index covers exactly `_source_id`. The
    // old row with id 42 got the source id '42', so the insert updates it instead of adding 43,
    // which gives '42met'.
    execute("INSERT INTO items(id,_source_id) VALUES(43,'42') ON CONFLICT(_source_id) DO UPDATE SET name='met'");
    EXPECT_EQ(rows("SELECT id||name FROM items"), "42met");
}

// A shop with one row, and definitions of every kind on its table.
struct BuiltUpon : Definitions {
    // The order matters: the connector makes 'items', the rows and definitions need that table,
    // and the sign-in comes last. 'notes' belongs to nobody and has to survive whatever happens to
    // the connector.
    BuiltUpon() {
        define(connector_spec());
        must("table_define", R"({"name":"notes","primary_key":["id"],"columns":[{"name":"id"}]})");
        execute(
            "INSERT INTO items(id,name,_source_id) VALUES('1','pen','1'); INSERT INTO notes(id) VALUES('1');"
            "INSERT OR IGNORE INTO _tavro_connector_schedule(connector,stream) VALUES('shop','items')");
        must("view_define", R"({"name":"names","sql":"SELECT name FROM items"})");
        // Reads 'items' only by way of 'names', so it shows whether indirect dependents are found.
        must("view_define", R"({"name":"noted","sql":"SELECT * FROM names, notes"})");
        // 'items' is an optional source and is joined from the left, so this stored view can still
        // be computed without it, with NULL for the name.
        must("view_define", R"({"name":"master","sql":"SELECT n.id, i.name FROM notes n LEFT JOIN items i ON i.id=n.id",
            "materialize":true,"optional_sources":["items"]})");
        must("question_define", R"({"name":"total","sql":"SELECT count(*) AS value FROM items"})");
        must("check_define", R"({"name":"named","sql":"SELECT * FROM items WHERE name IS NULL"})");
        sign_in();
    }
};

TEST_F(BuiltUpon, ADetachOnlyTellsUntilItIsConfirmed) {
    auto preview = detach("purge", false);
    // `would` is left out of the comparison; the rest of the preview is compared whole.
    preview.erase("would");
    EXPECT_EQ(preview, *parse_json(R"({"connector":"shop","mode":"purge","confirmed":false,"nothing_changed":true,
        "tables":[{"table":"items","stream":"items","rows":1,"sealed":true}],
        "dependents":{"views":["names","noted"],"masters_persisted_views":["master"],"questions":["total"],
                      "checks":["named"],"schedules_removed":["items"],"secrets_removed_for_connections":["eu"]},
        "next":"`connector_detach(connector='shop', mode='purge', confirm=true)` to do it"})"));
    EXPECT_EQ(sign_in_state(), kSignedIn);

    // The table stays with its rows, so there is no backup to name and the views go on working.
    // The sign-in and the schedule go all the same.
    EXPECT_EQ(detach("keep")["backup"], nullptr);
    EXPECT_EQ(owners(), "items=detached:shop/items notes=");
    EXPECT_EQ(rows("SELECT name FROM names"), "pen");
    EXPECT_EQ(sign_in_state(), kSignedOut);
    EXPECT_EQ(rows("SELECT count(*) FROM _tavro_connector_schedule"), "0");
    // The preview is not audited, the confirmed detach is.
    EXPECT_EQ(audit("connector_detach"), "keep:shop");
}

TEST_F(BuiltUpon, APurgeDropsTheTablesAfterABackup) {
    const auto backups = store.data_dir() / "backups";
    // A link to /dev/null stands where the backup directory should be, so no backup can be
    // written. The purge then has to stop before it drops a table.
    std::filesystem::create_symlink("/dev/null", backups);
    EXPECT_TRUE(detach("purge").is_string());
    EXPECT_EQ(rows("SELECT name FROM items"), "pen");
    std::filesystem::remove(backups);

    const auto answer = detach("purge");
    EXPECT_TRUE(exists(backups / "default" / answer["backup"].get<std::string>()));
    // Views, questions and checks appear together, sorted by name. The stored view is missing here
    // because its source is optional: it is recomputed instead.
    EXPECT_EQ(answer["now_source_missing"], Json({"named", "names", "noted", "total"}));
    EXPECT_EQ(json_text(answer["masters_refreshed"]),
              R"([{"master":"master","state":"recomputed with NULL columns for the purged optional source"}])");
    EXPECT_EQ(rows("SELECT id FROM master WHERE name IS NULL"), "1");
    EXPECT_EQ(rows("SELECT name FROM _tavro_tables WHERE name LIKE 'items%'"), "");
    // The insert of the one row stays in the history, and dropping the table adds no entry for it.
    EXPECT_EQ(rows("SELECT count(*) FROM _tavro_history WHERE table_name='items'"), "1");
    EXPECT_THAT(told("sql_query", R"({"sql":"SELECT * FROM names"})"), HasSubstr("source_missing"));

    // The definitions on the table were kept, so the view works again as soon as a table of that
    // name exists, though it is empty now.
    EXPECT_EQ(define(connector_spec())["tables"][0]["action"], "created (sealed)");
    EXPECT_THAT(told("sql_query", R"({"sql":"SELECT * FROM names"})"), HasSubstr(R"("rows":[])"));
}

// A person's sign-in to a remote server makes one.
TEST_F(Definitions, AConnectorWithoutStreamsCanBeRemoved) {
    execute(
        R"(INSERT INTO _tavro_connectors(name,version,spec) VALUES('shop',1,'{"mcp_url":"https://a.example","streams":[]}');
        INSERT INTO _tavro_connections(connector,connection,label) VALUES('shop','eu','Europe'))");
    // Without tables a purge has nothing to drop, and it leaves the connector listed. It takes
    // `remove` to end it, and its connections go with it.
    detach("purge");
    EXPECT_THAT(told("connector_list"), HasSubstr("shop"));
    remove("keep");
    EXPECT_THAT(told("connector_list"), Not(HasSubstr("shop")));
    EXPECT_EQ(rows("SELECT count(*) FROM _tavro_connections"), "0");
}

// Detached connectors remain listed and keep their connections, and the names of purged tables
// stay reserved for them. Only a removal lets another connector take those names.
TEST_F(BuiltUpon, OnlyARemovalTakesTheConnectorAndFreesTheNames) {
    const auto listed = [&] { return member(call("connector_list", nullptr)["connectors"].at(0), "detached"); };
    execute("INSERT INTO _tavro_connector_runs(connector,stream,dry_run,status) VALUES('shop','items',0,'ok')");
    const auto runs = [&] { return call("workspace_health", nullptr)["connector_streams"].size(); };
    EXPECT_EQ(json_text({listed(), runs()}), "[null,1]");
    detach("keep");
    EXPECT_EQ(json_text({listed(), runs()}), "[true,0]");
    // The detach left an archive, and removing the connector would leave that archive without the
    // connector it belongs to.
    EXPECT_THAT(json_text(remove("keep")), HasSubstr("still has tables"));

    // An agent that heard nothing of the first purge asks again.
    const auto first = detach("purge")["backup"], second = detach("purge")["backup"];
    EXPECT_TRUE(first.is_string() && second.is_string()) << json_text({first, second});
    EXPECT_EQ(listed(), true);
    EXPECT_EQ(rows("SELECT count(*) FROM _tavro_connections"), "1");
    const auto taken = with_streams({stream_spec("items")});
    EXPECT_THAT(text_or_empty(define(taken, "other")),
                StartsWith("stream items: the name 'items' is kept for the table of shop/items, which was purged"));

    // Without confirmation the removal too is only a preview, whose advice repeats the arguments
    // needed to carry it out.
    EXPECT_THAT(json_text(remove("keep", false)["next"]), HasSubstr("mode='keep', remove=true, confirm=true"));
    EXPECT_EQ(listed(), true);
    const auto answer = remove("keep");
    EXPECT_TRUE(answer["backup"].is_string());
    EXPECT_EQ(answer["reattach"], "the connector is gone: `connector_define` makes it anew");
    EXPECT_EQ(call("connector_list", nullptr)["connectors"], Json::array());
    EXPECT_EQ(runs(), 0U);
    // The same definition was refused above as long as 'shop' existed.
    EXPECT_EQ(define(taken, "other")["tables"][0]["action"], "created (sealed)");
}

TEST_F(BuiltUpon, APurgeCanTakeTheConnectorAlong) {
    // One call does what a purge and a removal do in two, and it reports the dependents like a
    // plain purge.
    const auto answer = remove("purge");
    EXPECT_EQ(answer["tables"].size(), 1U);
    EXPECT_EQ(answer["now_source_missing"], Json({"named", "names", "noted", "total"}));
    EXPECT_EQ(call("connector_list", nullptr)["connectors"], Json::array());
    EXPECT_EQ(owners(), "notes=");
}

// Runs the given step when the next copy of a workspace is being written, on the copier's thread.
class DuringTheCopy {
  public:
    // SQLite calls back through plain functions without an object, so the step is kept in a static
    // member, and one instance at a time can be in use. Only connections that are opened while it
    // lives are watched.
    explicit DuringTheCopy(std::function<void()> step) {
        step_ = std::move(step);
        // SQLite declares the parameter as a function without arguments but calls it with the
        // three that `watch` takes, hence the cast.
        sqlite3_auto_extension(reinterpret_cast<void (*)()>(watch));
    }
    ~DuringTheCopy() { sqlite3_cancel_auto_extension(reinterpret_cast<void (*)()>(watch)); }

  private:
    // Runs for each connection being opened. The result is passed on because an error here makes
    // the opening fail.
    static int watch(sqlite3* db, char**, const sqlite3_api_routines*) {
        return sqlite3_trace_v2(db, SQLITE_TRACE_STMT, notice, nullptr);
    }
    // For this kind of event the third argument is the prepared statement, and the call comes as
    // the statement begins to run, which is before the copy is written.
    static int notice(unsigned, void*, void* statement, void*) {
        const std::string_view sql = sqlite3_sql(static_cast<sqlite3_stmt*>(statement));
        // The step is taken out before it is called, so it runs once, even if another copy
        // follows.
        if (step_ && sql.starts_with("SELECT sqlcipher_export")) std::exchange(step_, nullptr)();
        return 0;
    }
    static inline std::function<void()> step_;
};

// A detach looks at the connector first and gets the write lock later. If the version has moved on
// in between, it has to give up.
TEST_F(BuiltUpon, ADetachLeavesAloneWhatSomebodyChangedMeanwhile) {
    const std::string refusal = "'shop' was changed meanwhile, and nothing was detached: ask again";
    const std::string change = "UPDATE _tavro_connectors SET version=version+1";
    // Holds the write lock until the detach on the other thread is waiting for it, then changes
    // the version and lets go. The answer must be fetched by the caller: waiting for it in here,
    // with the lock held, would not end.
    const auto detach_late = [&](const char* mode) {
        WriterLock busy(store, "system");
        auto answer = std::async(std::launch::async, [=, this] { return detach(mode); });
        EXPECT_TRUE(test::eventually([&] { return busy.wanted(); }));
        busy.db().batch(change);
        return answer;
    };
    EXPECT_EQ(detach_late("keep").get(), refusal);
    EXPECT_EQ(detach_late("purge").get(), refusal);
    // The version is compared before the backup is begun, so this refusal costs no copy.
    EXPECT_FALSE(last_backup(store)) << "nobody waits for a copy in vain";
    {
        // Now the change falls into the copying, after that first comparison, so the version has
        // to be compared once more before the tables are dropped.
        const DuringTheCopy changed([&] { execute(change); });
        EXPECT_EQ(detach("purge"), refusal);
    }
    EXPECT_EQ(owners(), "items=connector:shop/items notes=");

    detach("purge");
    // A purge that finds the tables gone already is held to the same rule.
    EXPECT_EQ(detach_late("purge").get(), refusal);
}

// The view of the active rows goes with its table, so what reads it has to be traced back to
// 'items', for the stored view and in the message alike.
TEST_F(BuiltUpon, WhatReadsTheActiveRowsMissesThePurgedTableToo) {
    must("view_define", R"({"name":"names","sql":"SELECT name FROM items_active"})");
    must("view_define", R"({"name":"master","materialize":true,"optional_sources":["items"],
        "sql":"SELECT n.id, i.name FROM notes n LEFT JOIN items_active i ON i.id=n.id"})");
    EXPECT_THAT(json_text(detach("purge")["masters_refreshed"]), HasSubstr("recomputed with NULL columns"));
    EXPECT_EQ(rows("SELECT id FROM master WHERE name IS NULL"), "1");
    EXPECT_THAT(told("sql_query", R"({"sql":"SELECT * FROM names"})"), StartsWith("source_missing: the table 'items'"));
    become_ana({"items"});
    // Somebody from whom the table is hidden gets the answer for invalid SQL, not the one that
    // names the purged table.
    EXPECT_THAT(told("sql_query", R"({"sql":"SELECT * FROM items_active"})"), StartsWith("invalid SQL"));
}

TEST_F(Definitions, APurgeSparesWhatIsNotTheConnectors) {
    for (const auto* table : {"items", "orders"})
        call("table_define", {{"name", table}, {"columns", Json::array({{{"name", "name"}}})}});
    // This view has the name that the connector would use for the active rows, but a person made
    // it, so the purge must leave it in place.
    must("view_define", R"({"name":"items_active","sql":"SELECT 1 AS mine"})");
    define(with_streams({stream_spec("items"), stream_spec("orders")}));
    // The definition gave both tables to the connector. Handing one to an import afterwards shows
    // that the purge goes by the owner at that time, not by the list of streams.
    execute("UPDATE _tavro_tables SET owner='import:monthly' WHERE name='orders'");
    EXPECT_EQ(detach("purge")["tables"].size(), 1U);
    EXPECT_EQ(owners(), "orders=import:monthly");
    EXPECT_EQ(rows("SELECT mine FROM items_active"), "1");
}

// 'noted' and 'master' read the hidden table, so the answer leaves them out. The stored view is
// recomputed nevertheless, which the last line checks.
TEST_F(BuiltUpon, ADetachNamesOnlyVisibleDefinitions) {
    become_ana({"notes"});
    const auto answer = detach("purge");
    EXPECT_EQ(answer["dependents"]["views"], Json({"names"}));
    EXPECT_EQ(answer["dependents"]["masters_persisted_views"], Json::array());
    EXPECT_EQ(answer["now_source_missing"], Json({"named", "names", "total"}));
    EXPECT_EQ(answer["masters_refreshed"], Json::array());
    EXPECT_EQ(rows("SELECT id FROM master WHERE name IS NULL"), "1");
}

TEST_F(BuiltUpon, OnlyWhoSeesEveryStreamWholeReadsOrChangesTheConnector) {
    // The calls lack the arguments they would need, so this refusal has to come before such
    // complaints.
    const auto expect_refused = [&](const std::string& why) {
        for (const auto* tool : {"connector_get", "connector_define"})
            EXPECT_EQ(told(tool, R"({"name":"shop"})"), kPartlySeen) << tool << " " << why;
        for (const auto* tool : {"connector_stream_set", "connector_stream_remove", "connector_detach"})
            EXPECT_EQ(told(tool, R"({"connector":"shop"})"), kPartlySeen) << tool << " " << why;
    };
    // One hidden column is enough. The connector stays in the list, but without its streams.
    for (const auto* hidden : {"items.name", "items"}) {
        become_ana({hidden});
        expect_refused(hidden);
    }
    EXPECT_EQ(call("connector_list", nullptr)["connectors"][0]["streams"], Json::array());

    become_ana({});
    join_team("North", caller);
    const auto show = [&](const char* spec) { policy("p", "team", "North", spec); };
    // Four ways of seeing less than the whole: a filter on rows, a masked column, a scope of
    // another table that reads 'items', and a policy that does not mention 'items'.
    const auto partly = {
        R"({"tables":{"items":{"rows":"id='1'","columns":{"id":"allow","name":"allow"}}}})",
        R"({"tables":{"items":{"columns":{"id":"allow","name":{"mask":"initial"}}}}})",
        R"({"scopes":{"mine":{"key":"id","from":"SELECT id FROM main.items WHERE name=$person.email"}},"tables":{
              "items":{"columns":{"id":"allow","name":"allow"}},
              "notes":{"scope":"mine","bind":"id","columns":{"id":"allow"}}}})",
        R"({"tables":{"notes":{"columns":{"id":"allow"}}}})"};
    // A purge neither opens the connector to anybody nor closes it.
    for (const auto* step : {"before the purge", "after it"}) {
        SCOPED_TRACE(step);
        for (const auto* spec : partly) {
            show(spec);
            expect_refused(spec);
        }
        // No filter, no mask and the source id allowed too: this counts as seeing the table whole.
        // The version is 1 in both rounds because a purge does not raise it.
        show(R"({"tables":{"items":{"columns":{"id":"allow","name":"allow","_source_id":"allow"}}}})");
        EXPECT_EQ(member(call("connector_get", {{"name", "shop"}}), "version"), 1);
        EXPECT_EQ(member(detach("purge"), "confirmed"), true);
    }
    EXPECT_EQ(member(define(connector_spec()), "version"), 2);

    // Each team shows a part, and the two parts do not add up to the whole table.
    join_team("All", caller);
    show(R"({"tables":{"items":{"rows":"id='1'","columns":{"id":"allow","name":"allow"}}}})");
    policy("q", "team", "All", R"({"tables":{"items":{"columns":{"id":"allow","name":{"mask":"initial"}}}}})");
    expect_refused("one team shows the name of one row, another masks the rest");
}

// A hidden column leads to the refusal of the connector that fills the table; a hidden table is
// answered as if it did not exist.
TEST_F(BuiltUpon, HiddenTablesAreNeitherTakenNorSealed) {
    define(with_streams({stream_spec("notes")}), "other");
    become_ana({"notes.id"});
    EXPECT_THAT(told("table_seal", R"({"table":"notes"})"), StartsWith("connector 'other' reads data"));
    become_ana({"notes"});
    EXPECT_THAT(told("table_seal", R"({"table":"notes"})"), StartsWith("table 'notes' unknown"));
    detach("purge");
    become_ana({"notes", "items"});
    // A table of another connector, a stored view and a purged table: the refusal is worded alike,
    // so it does not tell what holds the name.
    for (const std::string table : {"notes", "master", "items"}) {
        EXPECT_EQ(define(with_streams({stream_spec(table)}), "mine"),
                  "'" + table + "' exists and is not in your rights: choose another name");
    }
}

TEST_F(Definitions, AreListedWithoutTheirCode) {
    define(connector_spec("https://203.0.113.7:8443/v2",
                          R"({"secrets":[{"name":"key"},{"name":"spare"}],"auth":{"kind":"bearer","secret":"key"}})"));
    // `code` only says that there is some. The host appears without port and path, and of the two
    // secrets only the one that the sign-in uses is reported as missing.
    EXPECT_EQ(call("connector_list", nullptr)["connectors"], *parse_json(R"([{"connector":"shop","version":1,
        "description":"The shop","host":"203.0.113.7","secrets_missing":["key"],
        "streams":[{"name":"items","target_table":"items","code":true,"write_back":false}]}])"));

    define(
        test::changed(with_streams({stream_spec("tools")}), R"({"base_url":null,"mcp_url":"https://203.0.113.9/a"})"),
        "mcp_tools");
    const auto stored = load_connector(store, "mcp_tools");
    // With a server address the label is its host, whatever the connector is called. Without one
    // it is made from the name: the part after 'mcp_', with its underscores read as dots.
    EXPECT_EQ(mcp_server_label(*store_reader(store), stored.name, stored.spec), "203.0.113.9");
    EXPECT_EQ(mcp_server_label(*store_reader(store), "mcp_example_org", {}), "example.org");
}

}  // namespace
}  // namespace tavro
