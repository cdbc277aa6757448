/*
 * Tests which connector definitions are accepted, in what form they are stored, and what is
 * derived from them. Most tests lay a JSON fragment over a small definition or over `kFull`, then
 * compare the stored form or the beginning of the refusal. The later ones cover the version number
 * a change calls for, the hash by which write handlers are approved, the package summary and the
 * lookup by path. `kFull` is shared by several of them and must stay in exactly the form that
 * validation gives back. A change to it also reaches the sweep over all values, the fixed hashes
 * and the summary.
 */
#include "definitions/validation.h"

#include <gmock/gmock.h>

#include "catalog/spec_members.h"
#include "definitions/connector.h"
#include "definitions/package_summary.h"
#include "outbox/bindings.h"
#include "support/connector_spec.h"

namespace tavro {
namespace {

using test::changed;
using test::connector_spec;
using test::error_of;
using test::kNobodysAddress;
using test::stream_spec;
using testing::HasSubstr;
using testing::StartsWith;

// A stored form with every member that a web API can have.
const Json kFull = *parse_json(R"json({
  "name": "Shop", "base_url": "https://203.0.113.7/v2", "docs_url": "https://docs.example.com",
  "secrets": [{"name": "login", "label": "login", "help": ""}, {"name": "password", "label": "Word", "help": "h"}],
  "streams": [
    {"name": "items", "code": "x", "target_table": "items",
     "mapping": {"name": "a.0", "id": "id", "at": "at"}, "key_columns": ["id"], "types": {"at": "datetime"},
     "created_at": "at", "updated_at": "at", "deleted_flag": "name", "raw": true, "connection_in_key": false,
     "incremental": {"cursor_field": "at"}, "max_pages": 0, "schedule": {"every_minutes": 5},
     "batching": {"strategy": "per_record", "page_size": 1, "why": "no list"},
     "write": {"create": "c", "update": "u", "fetch": "f", "idempotency": {"header": "Once"},
               "mapping": {"id": "data.id"}, "columns": ["name"], "rate_per_minute": 1,
               "access": {"scopes": ["write", "read"], "plan": null, "role": null}},
     "source": {"kind": "api_docs", "docs_url": "https://docs.example.com/i", "endpoint": "GET /items",
                "docs_version": "2", "openapi": "https://docs.example.com/api.json"},
     "access": {"scopes": ["read"], "plan": {"name": "Pro", "docs_url": null}, "role": "admin"},
     "description": "All items", "params": {"q": {"type": "integer", "description": "", "required": true}},
     "lane": "page"},
    {"name": "mails", "code": "x", "target_table": "mails", "mapping": {"id": "id", "mail": "mail"},
     "key_columns": ["id"], "transform": {"mail": "anonymization.pseudonym"},
     "source": {"kind": "learned_site", "page": "https://app.example.com/12345", "request": "POST /m",
                "learned_in": "s1", "calls": [3]}}],
  "auth": {"kind": "login_exchange", "login_url": "https://203.0.113.8/in", "body": {}, "token_path": "t",
           "user_secret": "login", "password_secret": "password", "form": true, "login_headers": {"X-App": "1"},
           "header": "Authorization", "prefix": "",
           "methods": [{"kind": "k", "label": null, "how_to_get_url": null, "scopes": ["other"]}]},
  "auth_check": {"path": "/me", "query": {}, "ok_status": [200, 599], "account_path": "mail"},
  "client_headers": {"User-Agent": "x"}, "rate_limit": {"per_minute": 6000},
  "title": "Shop", "description": "Two\nlines", "changes": "c", "semver": "1.2.3",
  "service": {"name": "Shop", "homepage": null, "domain": "example.com"}, "icon": "https://example.com/i.png",
  "terms_url": "https://example.com/t", "categories": ["crm"], "languages": ["en", "fr"], "personal_data": false,
  "origin": {"site": "shop", "author": "a", "version": 3, "sha256": null}})json");

// The first text is usually a JSON fragment, but the tests at the end also use it for an address
// or a path.
struct Case {
    const char* changes;
    std::string expected;
};

// The space starts without tables of the connector. Tests that need a view or an earlier column
// write it into the catalogue first, because validation also looks there.
struct Validation : testing::Test {
    test::Space space;

    // Validates with the default rules and returns the form that would be stored. A refusal leaves
    // as an exception, so the result is dereferenced only after success.
    Json stored(const Json& spec) { return *validate_connector_spec(space, "shop", spec, {}, {}).json; }
    // Gives an empty text for an accepted definition, which some tests use to assert that a value
    // at the limit passes.
    std::string refusal(const Json& spec) {
        return error_of([&] { stored(spec); });
    }
    // The expected texts are the beginnings of the refusals.
    void expect_refusals(const std::vector<Case>& cases, const std::function<Json(const char*)>& spec_with) {
        // The cases share one expectation, so the fragment is printed to tell which of them
        // failed.
        for (const auto& [changes, expected] : cases)
            EXPECT_THAT(refusal(spec_with(changes)), StartsWith(expected)) << changes;
    }
};

// Declares one secret, `key`, so that a sign-in can refer to it. Cases about undeclared secrets
// use another name.
Json with_secret(const char* changes) {
    return changed(connector_spec(kNobodysAddress, R"({"secrets":[{"name":"key"}]})"), changes);
}

// Here the fragment applies to the first stream instead of the connector. The stream is called
// `items` unless the fragment renames it, which is why most refusals begin with `stream items`.
Json with_stream(const char* changes) {
    auto spec = connector_spec();
    spec["streams"][0] = stream_spec("items", changes);
    return spec;
}

// A member without a check would be accepted and dropped unseen.
TEST_F(Validation, StoresEveryMemberThatAnAgentMaySend) {
    const auto& streams = kFull["streams"];
    // Each level pairs the validator's own list of members with objects from `kFull`. The last
    // column names members that the sample cannot show, such as `mcp_url`, which is refused next
    // to `base_url`.
    const std::tuple<const SpecLevel&, std::vector<Json>, std::vector<std::string>> levels[] = {
        {kConnectorMembers, {kFull}, {"mcp_url", "kind"}},
        {kStreamMembers, {streams[0], streams[1]}, {}},
        {kWriteMembers, {streams[0]["write"]}, {"source"}}};
    // A member added to the validator's lists fails here until `kFull` contains it, and with that
    // it also enters the round trip and the sweep below.
    for (const auto& [level, objects, others] : levels)
        for (const auto& member : level.members)
            EXPECT_TRUE(member.only_stored || std::ranges::count(others, member.name) > 0 ||
                        std::ranges::any_of(objects, [&](const Json& object) { return object.contains(member.name); }))
                << member.name;
}

TEST_F(Validation, GivesAStoredFormAgainAndDropsWhatItDoesNotKnow) {
    // Comparing the texts also fixes the order of the members.
    EXPECT_EQ(json_text(stored(kFull)), json_text(kFull));

    auto noisy = kFull;
    // Puts an unknown member into objects at each depth, where the empty path is the definition
    // itself. They must be dropped without a refusal.
    for (const auto* at : {"", "/secrets/0", "/streams/0", "/streams/0/write", "/streams/0/write/idempotency",
                           "/streams/0/batching", "/streams/0/source", "/streams/0/access", "/auth/methods/0",
                           "/auth_check", "/rate_limit", "/service", "/origin"})
        test::at_path(noisy, at)["unknown"] = 1;
    noisy["kind"] = "mcp";
    // An explicit null counts as an absent member, so this `mcp_url` does not clash with
    // `base_url`.
    noisy["mcp_url"] = noisy["streams"][1]["write"] = nullptr;
    noisy["auth"]["secret"] = nullptr;
    noisy["base_url"] = "https://203.0.113.7/v2/ /\t";
    noisy["title"] = " Shop ";
    // Entries that are not whole numbers from zero up are left out of the list, so
    // `[-1,"x",4.5,3]` becomes `[3]`.
    noisy["streams"][1]["source"]["calls"] = {-1, "x", 4.5, 3};
    EXPECT_EQ(json_text(stored(noisy)), json_text(kFull));
}

TEST_F(Validation, AnswersEveryKindOfValueInEveryMember) {
    // The numbers include 1e300, which no integer type holds, and the largest unsigned 64-bit
    // value, which does not fit a signed one. The nested lists and objects catch checks that look
    // at the outer type alone.
    const auto values =
        *parse_json(R"([null, true, -1, 1.5, 1e300, 18446744073709551615, "", [], [[]], {}, {"a":[]}])");
    // Replaces one place of `kFull` at a time, containers included, so that each check meets a
    // wrong type while the rest of the definition is valid.
    for (const auto& path : test::paths_in(kFull)) {
        for (const auto& value : values) {
            auto spec = kFull;
            test::at_path(spec, path) = value;
            Json once;
            // Any other exception than a refusal fails the test.
            if (error_of([&] { once = stored(spec); }).empty()) {
                // A stored form must come out unchanged when it is validated again; otherwise
                // saving a definition that was just read would alter it.
                EXPECT_EQ(stored(once), once) << path << " " << value;
            }
        }
    }
}

TEST_F(Validation, FillsInTheDefaultsOfEachSignIn) {
    // `name` is accepted in place of `header` or `param`, and where both are given `param` wins. A
    // list of scopes is stored as one text with spaces, and secret names that were left out get
    // the usual ones, such as `client_id`.
    for (const auto& [changes, expected] : std::vector<Case>{
             {"{}", R"({"kind":"none"})"},
             {R"({"auth":{"kind":"header","secret":"key"}})",
              R"({"kind":"header","secret":"key","header":"X-Api-Key","prefix":""})"},
             {R"({"auth":{"kind":"header","secret":"key","name":"X-Key"}})",
              R"({"kind":"header","secret":"key","header":"X-Key","prefix":""})"},
             {R"({"auth":{"kind":"query","secret":"key","name":"k"}})",
              R"({"kind":"query","secret":"key","param":"k"})"},
             {R"({"auth":{"kind":"query","secret":"key","name":"k","param":"p"}})",
              R"({"kind":"query","secret":"key","param":"p"})"},
             {R"({"auth":{"kind":"session"}})",
              R"({"kind":"session","cookies_secret":"session_cookies","headers_secret":"session_headers"})"},
             {R"({"secrets":[{"name":"client_id"},{"name":"client_secret"}],"auth":{"kind":"oauth2",
                  "grant":"client_credentials","token_url":"https://203.0.113.8/t","scopes":["a","b"]}})",
              R"({"kind":"oauth2","grant":"client_credentials","token_url":"https://203.0.113.8/t","scopes":"a b",)"
              R"("client_id_secret":"client_id","client_secret_secret":"client_secret"})"},
             {R"({"base_url":null,"mcp_url":"https://203.0.113.7/mcp?x=1","auth":{"kind":"mcp_oauth"}})",
              R"({"kind":"mcp_oauth"})"},
         })
        EXPECT_EQ(json_text(stored(with_secret(changes))["auth"]), expected);
}

TEST_F(Validation, GivesNoAdviceThatNobodyCanFollow) {
    // With this rule nobody can restart the server with another setting, so the refusal must not
    // suggest TAVRO_ALLOW_LOCAL. Under the default rules the same kind of address does get that
    // hint, as the next test expects.
    const DefinitionRules rules{.addresses = {.can_be_changed = false}};
    // The two addresses fail in different checks, one for its scheme and one for its private host,
    // and both could add the hint.
    for (const char* address : {"http://127.0.0.1", "https://10.0.0.1"})
        EXPECT_THAT(error_of([&] { validate_connector_spec(space, "shop", connector_spec(address), rules, {}); }),
                    testing::Not(testing::HasSubstr("TAVRO_ALLOW_LOCAL")))
            << address;
}

TEST_F(Validation, RefusesBadAddressesSignInsAndLimits) {
    const std::string address = "base_url: an https address without credentials";
    // A definition that is not even an object gets the general message instead of an exception
    // about its type.
    EXPECT_THAT(refusal("text"), StartsWith("spec: an object with `base_url`"));
    expect_refusals(
        {{R"({"mcp_url":"https://203.0.113.7"})", "spec: an object with `base_url`"},
         {R"({"base_url":5})", address},
         {R"({"base_url":"http://203.0.113.7"})", address},
         {R"({"base_url":"http://127.0.0.1"})", address + " (a server that is started with TAVRO_ALLOW_LOCAL=1"},
         {R"({"base_url":"https://me@203.0.113.7"})", address},
         {R"({"base_url":"https://203.0.113.7/?"})", address},
         {R"({"base_url":"https://203.0.113.7/#"})", address},
         {R"({"base_url":"https://[::ffff:10.0.0.1]"})", "host '"},
         {R"({"base_url":"https://0x7f.1"})",
          "host '127.0.0.1' resolves to a private or local address: refused (a server that is started with TAVRO_ALLOW"},
         {R"({"docs_url":"http://example.com"})", "docs_url: an https address"},
         {R"({"secrets":[{"name":"a"},{"name":"a"}]})", "secrets: up to 20"},
         {R"({"secrets":[{"name":"__refresh_token"}]})", "secrets: up to 20"},
         {R"({"secrets":[{"name":"a","label":1}]})", "secrets: up to 20"},
         {R"({"streams":[]})", "streams: at least one"},
         {R"({"auth":{"secret":"key"}})",
          "auth.kind: none | bearer | header | query | basic | login_exchange | oauth2 | session"},
         {R"({"base_url":null,"mcp_url":"https://203.0.113.7","auth":{"kind":"query"}})",
          "auth.kind: none | bearer | header | basic | mcp_oauth"},
         {R"({"auth":{"kind":"bearer"}})", "auth.secret: missing or invalid for kind bearer"},
         {R"({"auth":{"kind":"oauth2","grant":"client_credentials","scope":"a"}})",
          "auth.scope: unknown for kind oauth2, which takes grant, token_url, authorize_url, scopes, client_id_secret"},
         {R"({"auth":{"kind":"bearer","secret":"k"}})", "auth.secret: the secret 'k' is not declared in `secrets`"},
         {R"({"auth":{"kind":"header","secret":"key","header":"A: b"}})", "auth.header: missing or invalid"},
         {R"({"auth":{"kind":"header","secret":"key","header":"Host"}})", "auth.header: missing or invalid"},
         {R"({"auth":{"kind":"login_exchange","login_url":"https://203.0.113.8","body":{},"token_path":"t",
              "user_secret":"key","password_secret":"key","login_headers":{"HOST":"other.example.com"}}})",
          "auth.login_headers: missing or invalid"},
         {R"({"auth":{"kind":"login_exchange","login_url":"https://10.0.0.1"}})", "host '10.0.0.1' resolves"},
         {R"({"auth":{"kind":"login_exchange","login_url":"ftp://a.b"}})", "auth.login_url: an https address without"},
         {R"({"auth":{"kind":"oauth2","grant":"password"}})", "auth.grant: missing or invalid"},
         {R"({"auth":{"kind":"oauth2","grant":"authorization_code","token_url":"https://203.0.113.8"}})",
          "auth.authorize_url: missing or invalid for kind oauth2"},
         {R"({"auth":{"kind":"oauth2","grant":"client_credentials","token_url":"https://203.0.113.8"}})",
          "auth.client_id_secret: the secret 'client_id' is not declared"},
         {R"({"auth":{"kind":"session","cookies_secret":"__lane"}})", "auth.cookies_secret: missing or invalid"},
         {R"({"auth_check":{"path":"//other.example.com"}})", "auth_check: {path"},
         {R"({"auth_check":{"path":"/","ok_status":[200,600]}})", "auth_check.ok_status: a list"},
         {R"({"auth_check":{"path":"/","ok_status":[]}})", "auth_check.ok_status: a list"},
         {R"({"client_headers":{"X-Auth-Mode":"a"}})", "client_headers: at most 16"},
         {R"({"client_headers":{"Cookie":"a"}})", "client_headers: at most 16"},
         {R"({"client_headers":{"X-Access-Key":"a"}})", "client_headers: at most 16"},
         {R"({"client_headers":{"Accept":"a\nHost: b"}})", "client_headers: at most 16"},
         {R"({"rate_limit":{"per_minute":6001}})", "rate_limit.per_minute: a whole number from 1 to 6000"}},
        with_secret);
}

TEST_F(Validation, RefusesBadStreams) {
    // The view exists only as a catalogue row, which is enough for the check that a target table
    // is not a view.
    with_writer(space, "system", [](auto& db) { db.run("INSERT INTO _tavro_tables(name,kind) VALUES('v','view')"); });
    // Both streams are valid by themselves, so this has to be caught by comparing the streams with
    // each other.
    auto twice = connector_spec();
    twice["streams"].push_back(stream_spec("items"));
    EXPECT_EQ(refusal(twice), "two streams are named 'items'");
    // The write part is fine in a connector with `base_url`. It is refused because the address is
    // replaced by `mcp_url`, so the check has to look from the stream up to the connector.
    EXPECT_EQ(refusal(changed(with_stream(R"({"write":{"create":"x"}})"),
                              R"({"base_url":null,"mcp_url":"https://203.0.113.7"})")),
              "stream items: write: only for a connector with `base_url`");
    // Limits are tested right below the smallest accepted value: 4 minutes against 5, 0 writes a
    // minute against 1, and -1 pages against 0. `write.mapping` takes the key column `id` in
    // `kFull` but refuses `name`, while `write.columns` takes `name` and refuses the key. `_raw`
    // is reserved, and `raw` cannot stand next to a transform.
    expect_refusals(
        {{R"({"name":"Items"})", "stream name: a-z"},
         {R"({"code":" \n"})", "stream items: code: JavaScript"},
         {R"({"target_table":"_tavro_people"})", "stream items: table '_tavro_people' is invalid"},
         {R"({"target_table":"v"})", "stream items: 'v' is a view, not a table"},
         {R"({"mapping":{"name":""}})", "stream items: mapping: {column"},
         {R"({"mapping":{"_raw":"a"}})", "stream items: column '_raw' is invalid"},
         {R"({"key_columns":["id","id"]})", "stream items: key_columns: at least one"},
         {R"({"key_columns":["other"]})", "stream items: key_columns: at least one"},
         {R"({"types":{"other":"text"}})", "stream items: types: {mapped column"},
         {R"({"types":{"id":"blob"}})", "stream items: types: {mapped column"},
         {R"({"deleted_flag":"other"})", "stream items: deleted_flag: a column of the mapping"},
         {R"({"raw":"true"})", "stream items: raw: true or false"},
         {R"({"incremental":true})", "stream items: incremental: {cursor_field"},
         {R"({"max_pages":-1})", "stream items: max_pages: a whole number"},
         {R"({"schedule":{"every_minutes":4}})",
          "stream items: schedule.every_minutes: a whole number from 5 to 525600"},
         {R"({"batching":{"strategy":"per_record"}})", "stream items: batching: {strategy"},
         {R"({"write":{"fetch":"x"}})", "stream items: write: {create, update, fetch?}"},
         {R"({"write":{"create":"x","idempotency":{"field":"a","lookup":true}}})",
          "stream items: write.idempotency: {"},
         {R"({"write":{"create":"x","idempotency":{"lookup":false}}})", "stream items: write.idempotency: {"},
         {R"({"write":{"create":"x","idempotency":{"header":"a b"}}})", "stream items: write.idempotency.header must"},
         {R"({"write":{"create":"x","mapping":{"name":"n"}}})", "stream items: write.mapping: {"},
         {R"({"write":{"create":"x","columns":["id"]}})", "stream items: write.columns: mapped"},
         {R"({"write":{"create":"x","rate_per_minute":0}})", "stream items: write.rate_per_minute: a whole"},
         {R"({"raw":true,"transform":{"name":"anonymization.pseudonym"}})", "stream items: `transform` and `raw`"}},
        with_stream);
}

TEST_F(Validation, RefusesATransformWhoseResultsItsColumnCannotHold) {
    // Gives the column `name` both a type and a transform. A null type stands for a definition
    // that leaves the type open.
    const auto refusal_of = [&](const Json& type, const std::string& transform) {
        return refusal(
            with_stream(json_text({{"types", {{"name", type}}}, {"transform", {{"name", transform}}}}).c_str()));
    };
    // This one refusal is compared in full because it has to name the column, its type, the
    // transform and the way out.
    EXPECT_EQ(refusal_of("date", "anonymization.month_only"),
              "stream items: column 'name' has the type date, and what 'anonymization.month_only' gives fits only the "
              "type text: name that one in `types`");
    for (const auto* type : {"integer", "real", "boolean", "datetime", "json"})
        EXPECT_THAT(refusal_of(type, "anonymization.pseudonym"), HasSubstr("fits only the type text")) << type;
    // An open type passes like text, so nobody is forced to write the type down for a transform.
    for (const Json& type : {Json("text"), Json()}) EXPECT_EQ(refusal_of(type, "anonymization.month_only"), "");

    // The table was made for an earlier definition.
    with_writer(space, "system", [](auto& db) {
        // The definition below says text, but the existing table has a date column, and the
        // table's type is the one that counts.
        db.run("INSERT INTO _tavro_columns(table_name,name,type) VALUES('items','name','date')");
    });
    // Changing `types` would not help here, so the advice differs from the one above.
    EXPECT_THAT(refusal_of("text", "anonymization.month_only"),
                HasSubstr("the table 'items' keeps its types, so map the field to a new column"));
}

TEST_F(Validation, RefusesBadPackageFields) {
    std::string title;
    // The letter takes two bytes in UTF-8. The title has 80 characters but 160 bytes, so this
    // shows that the limit counts characters.
    for (int i = 0; i < 80; ++i) title += "é";
    auto spec = connector_spec();
    spec["title"] = title;
    EXPECT_EQ(refusal(spec), "");
    // One more letter makes 81 characters, the first length that is refused.
    spec["title"] = title + "e";
    EXPECT_EQ(refusal(spec), "title: plain text, 80 characters at most");
    // A description may have line breaks, as in `kFull`, but no tab, and U+009B is a control
    // character outside ASCII. The index in `auth.methods[1].scopes` counts from zero and points
    // to the second entry, since the empty first one is accepted.
    expect_refusals(
        {{R"({"title":5})", "title: text expected"},
         {R"({"description":"a\tb"})", "description: plain text, 400"},
         {R"({"changes":"a\u009bb"})", "changes: plain text, 240"},
         {R"({"semver":"1.2.3-beta"})", "semver: MAJOR.MINOR.PATCH"},
         {R"({"semver":"1.+.3"})", "semver: MAJOR.MINOR.PATCH"},
         {R"({"service":"Shop"})", "service: {name, homepage"},
         {R"({"service":{"name":"a","homepage":"https://me@a.b"}})", "service.homepage: an https address"},
         {R"({"categories":["CRM"]})", "categories: up to 3 of crm, sales, finance, hr, support, marketing"},
         {R"({"languages":["eng"]})", "languages: up to 8"},
         {R"({"personal_data":"no"})", "personal_data: true when"},
         {R"({"auth":{"kind":"none","methods":[{},{"scopes":[""]}]}})", "auth.methods[1].scopes: a list"},
         {R"({"auth_check":{"path":"/","access":[]}})", "auth_check.access: {scopes?"}},
        with_secret);
    // The page of a learned site must not carry an identifier: `/123456` is refused, while the
    // five digits in `kFull` pass, and so is a path with an address in it. An empty query is
    // refused as well.
    expect_refusals(
        {{R"({"source":"docs"})", "stream items.source.kind: api_docs"},
         {R"({"source":{"kind":"api_docs"}})", "stream items.source.docs_url: the reference page"},
         {R"({"source":{"kind":"api_docs","docs_url":"https://a.b","endpoint":"get /a"}})",
          "stream items.source.endpoint: 'METHOD /path'"},
         {R"({"source":{"kind":"learned_site","page":"https://a.b/?"}})", "stream items.source.page: origin and path"},
         {R"({"source":{"kind":"learned_site","page":"https://a.b/123456"}})", "stream items.source.page: the path"},
         {R"({"source":{"kind":"learned_site","page":"https://a.b/u/a@b"}})", "stream items.source.page: the path"},
         {R"({"write":{"create":"x","access":{"plan":"Pro"}}})", "stream items.write.access.plan: {name"},
         {R"({"params":{"Q":{}}})", "stream items.params.Q: a-z0-9_"},
         {R"({"params":{"q":{"type":"date"}}})", "stream items.params.q.type: string | integer | number | boolean"},
         {R"({"lane":"cloud"})", "stream items.lane 'cloud': only \"page\""}},
        with_stream);
}

TEST(VersionChange, AsksForTheSemverThatTheChangeRequires) {
    // The base for all comparisons: version 1.2.3 with a typed `id`, so that removing the type
    // counts as a change.
    const auto stored = changed(with_stream(R"({"types":{"id":"integer"}})"), R"({"semver":"1.2.3"})");
    // Applies the changes to the first stream of the base and sets the new version, then compares
    // the result with `before`. The message is empty when the version fits.
    const auto refusal = [&](const Json& before, const char* semver, const char* changes) {
        auto spec = stored;
        spec["streams"][0] = changed(spec["streams"][0], changes);
        spec["semver"] = semver;
        return error_of([&] { require_fitting_semver({"shop", before}, {"shop", spec}); });
    };
    const std::string major =
        "semver: this change is a major change (a stream, column or write was removed or changed type): use 2.0.0 or "
        "higher";
    const std::string minor =
        "semver: this change is a minor change (a stream, column or write was added): use 1.3.0 or higher";
    // Keeping 1.2.3 is accepted even for a renamed stream, because only a new number is judged.
    // Parts compare as numbers, so 1.2.10 is higher than 1.2.3. Giving `name` its first type needs
    // no more than a patch, but taking the type from `id` is major. Where a column is removed and
    // others are added, the removal decides.
    for (const auto& [semver, changes, expected] : std::vector<std::tuple<const char*, const char*, std::string>>{
             {"1.2.3", R"({"name":"other"})", ""},
             {"01.1.9", "{}", "semver: 01.1.9 is lower than the previous 1.2.3"},
             {"1.2.10", R"({"code":"y","types":{"name":"json"}})", ""},
             {"1.3.0", R"({"name":"other"})", major},
             {"1.3.0", R"({"mapping":{"name":null,"a":"a","b":"b"}})", major},
             {"1.3.0", R"({"types":null})", major},
             {"2.0.0", R"({"types":null})", ""},
             {"1.2.4", R"({"mapping":{"a":"a"}})", minor},
             {"1.2.4", R"({"write":{"create":"x"}})", minor},
             {"1.3.0", R"({"write":{"create":"x"}})", ""}})
        EXPECT_EQ(refusal(stored, semver, changes), expected) << semver << changes;
    // The earlier definition has no streams, so `items` counts as added: 1.2.4 is too low and
    // 1.3.0 is asked for.
    EXPECT_EQ(refusal(changed(stored, R"({"streams":[]})"), "1.2.4", "{}"), minor);
    // Without an earlier version there is nothing to compare with, so 0.0.1 passes despite the
    // renamed stream.
    EXPECT_EQ(refusal(changed(stored, R"({"semver":null})"), "0.0.1", R"({"name":"other"})"), "");
    auto writing = stored;
    writing["streams"][0]["write"] = {{"create", "x"}};
    // The new definition lacks the write part that the earlier one had. Losing it is major, so
    // even 1.9.0 does not do.
    EXPECT_EQ(refusal(writing, "1.9.0", "{}"), major);
}

// People have approved these hashes, also with earlier releases.
TEST(WriteHandlerHash, CoversWhateverNobodyHasExcepted) {
    // Reads the definition without validating it, so that the loop below can hash forms from which
    // a required member was taken out.
    const auto hash = [](const Json& spec, std::size_t stream = 0) {
        const ConnectorSpec read("shop", spec);
        return write_handler_hash(read, read.streams[stream]);
    };
    // If this value changes, approvals that people gave earlier no longer match the handlers. A
    // failure here speaks against the change to the hash and not for a new constant.
    const std::string approved = "9d361ebbfcb9a913d5b24954b8c7e4f3b7b0067ca735fc13d60895a21cea3722";
    EXPECT_EQ(hash(kFull), approved);
    // A stream without a write part has a hash too, and it differs from that of its neighbour.
    EXPECT_EQ(hash(kFull, 1), "d9f0f419bafb9a0e3ccbf5606a6070afb56707da57bb9aaafd2c4e3363ca66ee");

    // These members take part in the hash at either level. The rest of `kFull`, such as `title` or
    // `schedule`, may change without a new approval.
    const std::set<std::string> sent = {"base_url",   "auth",        "client_headers", "write",
                                        "mapping",    "key_columns", "types",          "target_table",
                                        "created_at", "updated_at",  "deleted_flag"};
    const auto connector_of = [](Json& spec) -> Json& { return spec; };
    const auto stream_of = [](Json& spec) -> Json& { return spec["streams"][0]; };
    // Runs the same check for the members of the connector and for those of its first stream.
    for (const std::function<Json&(Json&)>& part_of : {std::function<Json&(Json&)>(connector_of), {stream_of}}) {
        auto whole = kFull;
        for (const auto& [name, value] : part_of(whole).items()) {
            auto spec = kFull;
            // `streams` stays because the hash is taken for a stream in it. Any other member is
            // removed alone, and the hash must change exactly when the member is in `sent`.
            if (name != "streams") part_of(spec).erase(name);
            EXPECT_EQ(hash(spec) != approved, sent.contains(name)) << name;
        }
        // A member that nobody has classified yet must change the hash. Leaving something out
        // therefore takes a deliberate exception, and a new member cannot slip past an earlier
        // approval.
        part_of(whole)["of_the_next_release"] = 1;
        EXPECT_NE(hash(whole), approved);
    }
}

TEST(PackageSummary, ListsActionsHostsScopesAndGaps) {
    // Removing the title creates a gap to report. The added `token_url` has a host that is already
    // known and a port, which must lead neither to a second entry nor to a port in the list of
    // hosts.
    auto summary =
        package_summary({"shop", changed(kFull, R"({"title":null,"auth":{"token_url":"https://203.0.113.7:8443"}})")});
    std::vector<std::string> actions;
    for (const auto& action : summary["actions"]) actions.push_back(action["name"]);
    // A stream with a write part gives two actions, so `mails` has one and `items` two. The
    // sign-in check comes last.
    EXPECT_THAT(actions, testing::ElementsAre("items", "items.write", "mails", "auth_check"));
    // The write part has no source of its own. The action shows null instead of borrowing the
    // stream's source, and the gap is listed below.
    EXPECT_EQ(json_text(summary["actions"][1]),
              R"({"name":"items.write","kind":"write","table":"items",)"
              R"("access":{"scopes":["write","read"],"plan":null,"role":null},"source":null})");
    // The actions were checked above, the site is checked below, and the release changes over
    // time, so the comparison leaves them out.
    for (const auto* key : {"actions", "tavro_release", "site"}) summary.erase(key);
    // Scopes are collected from the streams and their write parts, without duplicates and in
    // order. The scope `other`, which belongs to a sign-in method, is not among them.
    EXPECT_EQ(summary, *parse_json(R"({"kind":"api","hosts":["203.0.113.7","203.0.113.8"],"scopes":["read","write"],
        "plans":["Pro"],"missing_for_publish":["title","auth_check.access","auth_check.source",
        "stream items.write.source","stream mails.access","stream mails.description"]})"));

    // The site is the label before the public ending, so `api.shop.co.uk` gives `shop`. A dot at
    // the end is ignored, capitals become small and a hyphen becomes an underscore. An address
    // that consists of an ending alone, `co.uk`, falls back to its first label, and a text that is
    // no address gives nothing.
    for (const auto& [address, site] : std::vector<Case>{{"https://api.shop.co.uk", "shop"},
                                                         {"https://api.shop.com.", "shop"},
                                                         {"https://My-Tool.io", "my_tool"},
                                                         {"https://a.co.com", "co"},
                                                         {"https://co.uk", "co"},
                                                         {"nothing", ""}})
        EXPECT_EQ(package_summary({"shop", {{"base_url", address}}})["site"], site) << address;
}

TEST(JsonAtPath, WalksMembersAndIndexes) {
    // The sample has a member `x` next to `x.y`, and `z.z` inside it. Splitting the path at each
    // dot would stop at `x`, so the lookup also has to try names that contain dots.
    const auto value = *parse_json(R"({"a":[{"b":null},7],"1":"one","x":1,"x.y":[{"z.z":2}]})");
    // In an object `1` is the name of a member, in a list it is an index. An index past the end, a
    // negative one, one with a letter behind it, and a step into a plain number all find nothing.
    for (const auto& [path, expected] : std::vector<Case>{{"a.1", "7"},
                                                          {"a.0.b", "null"},
                                                          {"1", "\"one\""},
                                                          {"x.y.0.z.z", "2"},
                                                          {"a.2", ""},
                                                          {"a.-1", ""},
                                                          {"a.1x", ""},
                                                          {"a.1.b", ""}}) {
        // A null pointer means that nothing was found, while a stored null is found and prints as
        // `null`. The cases `a.2` and `a.0.b` keep the two apart.
        const auto* found = json_at_path(value, path);
        EXPECT_EQ(found ? json_text(*found) : "", expected) << path;
    }
}

}  // namespace
}  // namespace tavro
