/*
 * Drives connector build sessions through `connector_builder_open`, `connector_builder_step` and
 * `connector_builder_app`, playing both the agent and the person at the screen, and checks the
 * answers, the stored rows and the requests that reach a local peer. A session goes from
 * documentation to ways to authenticate, the person's choice, the entities, the person's choice
 * again, one build per entity, the secrets, the check, and then its end. The fixture's helpers
 * carry a session to a given stage, so a test starts there and acts on the session whose id was
 * stored last. Order matters throughout: a report is taken at its own stage, and a step that waits
 * for the person also counts as a wait. Tests with several sessions or people switch `id` and
 * `caller` themselves.
 */
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <future>

#include "base/text.h"
#include "builder/overview.h"
#include "connections/connection_changes.h"
#include "connections/secrets.h"
#include "support/connector_spec.h"
#include "support/eventually.h"
#include "support/peer.h"
#include "support/server_state.h"

namespace tavro {
namespace {

using namespace std::chrono_literals;
using test::changed;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using Texts = std::vector<std::string>;

// One row of a refusal table. The loops bind the two fields under other names, and `given` may be
// tool arguments, a report's result or changes to a stream, in each case as JSON text.
struct Case {
    std::string given;
    std::string refusal;  // its beginning
};

// Kept as text so that it can be pasted into a larger JSON list. The spaces around the label are
// deliberate: later instructions must show 'App token' without them.
constexpr const char* kMethod =
    R"({"kind":"token","label":" App token ","how_to_get_url":"https://docs.example/t","how_to_get_summary":"Click."})";

// Ana's agent builds the connector "crm" with her. Every answer is JSON, and a refusal is a text.
struct Builder : testing::Test, test::Server {
    // Answers with this one record whenever nothing is queued. A queued reply is used up first, so
    // a test can make a single run fail and the following one succeed again.
    test::Peer provider{test::Reply::json(*parse_json(R"([{"id":1,"name":"Ada"}])"))};
    // The session that the helpers below act on. A refused `open` leaves it as it was, so a test
    // with two sessions has to save and restore it.
    Json id;
    // While true, `open` also calls the screen's tool once, and the builder then takes it that the
    // person has a screen. Set it to false before opening to test choices passed on through the
    // chat.
    bool has_screen = true;

    // The right 'schema' is needed to call the builder tools at all. The short wait keeps steps
    // that wait for a person quick: they come back after 50 ms with the status "waiting" instead
    // of blocking the test.
    Builder() : Server(test::peer_settings()) {
        client = "chat";
        settings.default_rights = {"read", "write", "schema"};
        settings.builder_wait = 50ms;
    }

    // Lays `changes` over a valid default request. A refusal comes back as a text, not an object,
    // and then neither `id` nor the screen is touched. `id` has to be set before `app()`, which
    // sends it.
    Json open(std::string_view changes = "{}") {
        auto answer = call("connector_builder_open", changed({{"name", "Crm"}, {"domain", "crm.localhost"}}, changes));
        if (answer.is_object()) id = answer["session"];
        if (answer.is_object() && has_screen) app();
        return answer;
    }
    // Without a report or an action this asks for the current task, or waits if the person is due.
    Json step(std::string_view more = "{}") { return call("connector_builder_step", changed({{"session", id}}, more)); }
    Json app(std::string_view more = "{}") { return call("connector_builder_app", changed({{"session", id}}, more)); }
    Json act(const Json& action) { return call("connector_builder_step", {{"session", id}, {"do", action}}); }
    // `result` is pasted in unquoted, so it must be valid JSON by itself, and `kind` is not
    // escaped.
    Json report(const std::string& kind, const std::string& result) {
        return step(R"({"report":{"kind":")" + kind + R"(","result":)" + result + "}}");
    }
    Json report_built(const std::string& entity) {
        return report("entity", json_text({{"entity", entity}, {"status", "done"}, {"stream", entity}}));
    }

    // Ends where the person has to choose how to authenticate. The last report already waits for
    // that choice until `builder_wait` has passed, so one empty wait is counted when this returns.
    void reach_auth_choice(std::string_view opening = "{}") {
        open(opening);
        report("docs", R"({"docs_url":"https://docs.example"})");
        report("auth_methods", R"({"methods":[)" + std::string(kMethod) + "]}");
    }
    Json choose_sign_in() { return app(R"({"op":"answer","step":"auth","index":0})"); }
    // Offers a single entity and chooses it, which leaves the session on the task "entity" with
    // nothing defined yet. Each call opens a new session and moves `id` to it.
    void reach_build(const std::string& entity = "deals", std::string_view opening = "{}") {
        reach_auth_choice(opening);
        choose_sign_in();
        report("entities", json_text({{"entities", Json::array({{{"name", entity}}})}}));
        app(json_text({{"op", "answer"}, {"step", "entities"}, {"names", {entity}}}));
    }
    // Follows the rules that the builder applies to a stream: it declares how it batches, and its
    // table is the connector's name, an underscore and the object's name. `changes` go on last, so
    // a test can break one rule and keep the others.
    static Json stream(const std::string& name, std::string_view changes = "{}") {
        auto spec = test::stream_spec(name, R"({"batching":{"strategy":"list_page"}})");
        spec["target_table"] = "crm_" + name;
        return changed(spec, changes);
    }
    // Points the connector at the local peer, so calls and dry runs can be counted there. It
    // declares no sign-in or secrets unless `changes` add them; without secrets a build goes
    // straight on to the check.
    Json connector_of(const Json& stream, std::string_view changes = "{}") {
        return changed({{"base_url", provider.url()}, {"streams", Json::array({stream})}}, changes);
    }
    Json define(const Json& stream, std::string_view changes = "{}") {
        return act({{"op", "define"}, {"spec", connector_of(stream, changes)}});
    }

    std::string stored(const std::string& sql) { return store_reader(store)->find<std::string>(sql).value_or(""); }
    // The columns that a refused report must leave alone. It is "" while no session is stored,
    // which also shows that a refused opening has saved nothing.
    std::string row() { return stored("SELECT state || polls || docs_url FROM _tavro_builder"); }
    // Takes the row before the first case and compares once after the last, so no refusal in the
    // table may move the session or alter its counters.
    void expect_refused_reports(const std::string& kind, const std::vector<Case>& cases) {
        const auto before = row();
        for (const auto& [result, refusal] : cases)
            EXPECT_THAT(text_or_empty(report(kind, result)), StartsWith(refusal)) << result;
        EXPECT_EQ(row(), before);
    }
    Json overview() {
        return connectors_overview_with_builds(state.providers.connectors.tokens, Caller::administrator(store));
    }
};

std::string instructions(const Json& step) { return JsonView(step)["task"].text("instructions"); }

TEST_F(Builder, LeadsFromTheDocumentationToACheckedConnector) {
    // The wanted entry is trimmed and the empty one dropped. "Deal" comes back twice below: in the
    // instructions for listing entities, and as the preselected "deals", so the match allows for
    // the plural.
    const auto opened = open(R"({"wanted":[" Deal ",""]})");
    EXPECT_EQ(opened["title"], "Creating the connector for Crm");
    EXPECT_THAT(instructions(opened), StartsWith("Tool: Crm (main website crm.localhost). You are building"));
    // `${name}` inside the reported address must come out unchanged, while the connector's own
    // name is filled in beside it: what the agent reports is inserted as data and not expanded as
    // a template.
    EXPECT_THAT(
        instructions(
            report("docs", R"({"docs_url":" https://d.example/${name} ","api_base_url":"https://a.example"})")),
        HasSubstr("read: https://d.example/${name} (the latest version; follow its links to the pages you need); the "
                  "API answers at https://a.example. Connector name to use: 'crm'."));
    EXPECT_EQ(report("auth_methods", R"({"methods":[)" + std::string(kMethod) + "]}")["waiting_for"],
              "the person to choose how to authenticate");
    // The idle time is null while the person is due, and becomes a number once the choice hands
    // the turn back to the agent.
    EXPECT_EQ(app()["claude_idle_s"], nullptr);
    EXPECT_TRUE(choose_sign_in()["claude_idle_s"].is_number_integer());
    EXPECT_THAT(instructions(step()), EndsWith("page). The person already said they want: Deal. Include them first."));

    // Names become identifiers: "Deals" gives `deals` and "Line Items" gives `line_items`. An
    // entity's address that is not https is stored as null and does not refuse the list, unlike
    // the main documentation address.
    report("entities", R"({"entities":[{"name":"Deals","docs_url":"http://d.example"},{"name":"Line Items"}]})");
    EXPECT_EQ(json_text(app()["entities"][0]), R"({"name":"deals","label":"deals","description":"","docs_url":null})");
    EXPECT_EQ(json_text(app()["preselected"]), R"(["deals"])");
    // Unknown and repeated names are dropped and the order is kept: deals, x, line_items, deals
    // becomes deals, line_items.
    const auto chosen = app(R"({"op":"answer","step":"entities","names":["deals","x","line_items","deals"]})");
    EXPECT_EQ(json_text(chosen["queue"]), R"(["deals","line_items"])");
    EXPECT_EQ(chosen["status_line"], "Working on deals");
    EXPECT_THAT(instructions(step()), HasSubstr("the person chose 'App token' = auth {kind:'bearer'"));

    // The person chose a token, yet the definition uses basic authentication and is accepted: the
    // choice guides the agent's instructions without binding the definition.
    const auto defined = define(stream("deals"), R"({"auth_check":{"path":"/me"},
        "auth":{"kind":"basic","user_secret":"user","password_secret":"pin"},
        "secrets":[{"name":"user"},{"name":"pin","label":"PIN"}]})");
    EXPECT_THAT(JsonView(defined).text("reminder"), StartsWith("You are on the task \"entity\": act again")) << defined;
    EXPECT_THAT(instructions(report_built("deals")), HasSubstr("'crm' exists: add this stream"));
    // Secrets are refused here because `line_items` is still in the queue. The next report marks
    // it as failed, which does not hold up the rest: one stream is built, so the session goes on
    // to the secrets.
    EXPECT_EQ(app(R"({"op":"secrets","values":{"pin":"1"}})"), "the secrets are asked once the streams are built");
    EXPECT_EQ(report("entity", R"({"entity":"line_items","status":"failed"})")["waiting_for"],
              "the person to type the secrets in the screen");

    // With one of two slots filled the phase stays "secrets". The answer tells that the slot is
    // filled without giving the value back. The user name's slot is marked as not secret, as it is
    // the `user_secret` of basic authentication.
    const auto half = app(R"({"op":"secrets","values":{"pin":" omicron "}})");
    EXPECT_EQ(half["phase"], "secrets");
    EXPECT_EQ(json_text(half["slots"][1]),
              R"({"name":"pin","label":"PIN","secret":true,"filled":true,"help_url":"https://docs.example/t"})");
    EXPECT_EQ(half["slots"][0]["secret"], false);
    EXPECT_EQ(app(R"({"op":"secrets","values":{"user":"ana"}})")["phase"], "verify");
    // A sign-in that fails may need another definition.
    EXPECT_TRUE(define(stream("deals"), R"({"auth_check":{"path":"/you"},
        "auth":{"kind":"basic","user_secret":"user","password_secret":"pin"},
        "secrets":[{"name":"user"},{"name":"pin","label":"PIN"}]})")
                    .is_object());

    EXPECT_THAT(instructions(step()), HasSubstr("For each stream built (deals), run"));
    // Asks for a DELETE and for a real run. The session turns both into reading: the peer sees a
    // GET, and `crm_deals` stays empty. A total of two requests also shows that defining and
    // storing the secrets contacted nobody.
    act({{"op", "call"}, {"method", "DELETE"}, {"path", "/deals"}});
    act({{"op", "run"}, {"stream", "deals"}, {"dry_run", false}});
    ASSERT_EQ(provider.requests().size(), 2);
    EXPECT_EQ(provider.requests()[0].method, "GET");
    // The typed value was " omicron ", so the header proves that it was trimmed before it was
    // stored.
    EXPECT_EQ(provider.requests()[1].header("authorization"), "Basic " + base64("ana:omicron"));
    EXPECT_EQ(stored("SELECT count(*) FROM crm_deals"), "0");
    // A failed check keeps the session on "verify", so the agent can repair the connector and
    // report again. Only after a check is accepted is the session over, and then even `guide` is
    // refused.
    const auto failed = report("verify", R"({"status":"failed"})");
    EXPECT_THAT(text_or_empty(failed["message"]), StartsWith("The check failed"));
    EXPECT_EQ(failed["task"]["kind"], "verify");
    EXPECT_THAT(json_text(report("verify", R"({"status":"ok"})")),
                HasSubstr(R"("status":"done","message":"The connector is built and checked.)"));
    EXPECT_EQ(act({{"op", "guide"}}), "the session is over");

    EXPECT_EQ(app()["steps"][5]["state"], "done");
    // The typed value may appear neither in the screen's data, nor in the session's row, nor in
    // the audit. The audit lines below give just the number of values entered.
    EXPECT_THAT(json_text(app()) + row() + stored("SELECT group_concat(summary) FROM _tavro_audit"),
                Not(HasSubstr("omicron")));
    EXPECT_EQ(stored("SELECT group_concat(summary, '|') FROM _tavro_audit WHERE tool LIKE 'connector_builder%'"),
              "crm create|crm auth|crm entities|crm (1 value(s), via the screen)|crm (1 value(s), via the screen)");
}

TEST_F(Builder, OpensOnlyWhatIsWellNamed) {
    // Must exist before the table runs: the name "Taken" is turned into `taken` and collides with
    // it. In modify mode the connector's name is taken literally, so 'Taken' is unknown there.
    call("connector_define", {{"name", "taken"}, {"spec", test::connector_spec()}});
    for (const auto& [arguments, refusal] : std::vector<Case>{
             {R"({"name":" x ","domain":""})", "`name`: the exact name"},
             {R"({"domain":"crm.localhost/api"})", "`domain`: the main website"},
             {R"({"domain":"10.0.0.1"})", "`domain`: the main website"},
             {R"({"mode":"Create"})", "`mode` is create or modify"},
             {R"({"source":"web"})", "`source` is api"},
             {R"({"source":"site","mode":"modify"})", "`source` site creates a connector"},
             {R"({"connector":"My-crm"})", "`connector`: a-z, 0-9 and _"},
             {json_text({{"connector", std::string(41, 'a')}}), "`connector`: a-z, 0-9 and _"},
             {R"({"name":"Taken"})", "a connector named 'taken' already exists"},
             {R"({"mode":"modify"})", "`connector`: the name of the connector to modify"},
             {R"({"mode":"modify","connector":"Taken"})", "unknown connector 'Taken'"},
         })
        EXPECT_THAT(text_or_empty(open(arguments)), StartsWith(refusal)) << arguments;
    EXPECT_EQ(row(), "");

    // An identifier derived from a name is lowercased, other characters become underscores, and
    // those at the start are dropped: "Ünïcode" gives `n_code`. A leading digit, or nothing left
    // at all, gets the prefix `c_`. Sixty letters are cut to 40, whereas an explicit `connector`
    // of 41 is refused above.
    for (const auto& [name, connector] :
         std::vector<std::pair<std::string, std::string>>{{"My Tool 2.0", "my_tool_2_0"},
                                                          {"42 Things", "c_42_things"},
                                                          {"Ünïcode", "n_code"},
                                                          {"!!", "c_"},
                                                          {std::string(60, 'A'), std::string(40, 'a')}})
        EXPECT_EQ(open(json_text({{"name", name}}))["connector"], connector);
    // Spaces, the scheme, trailing slashes and capitals are removed from a domain, but one with a
    // path was refused above.
    open(R"({"domain":" HTTPS://Crm.localhost// "})");
    EXPECT_EQ(app()["domain"], "crm.localhost");
}

TEST_F(Builder, ASessionIsItsCreatorsAlone) {
    open();
    // Gives cy an entry without 'schema'. The refusal comes even with null arguments, so the right
    // is judged before the session is looked up. Bob has the default rights and is stopped by
    // ownership instead.
    person_set(store, "cy@example.com", Texts{"read"}, {});
    for (const char* name : {"connector_builder_step", "connector_builder_app"}) {
        EXPECT_EQ(ask("bob@example.com", name, {{"session", id}}).refusal,
                  "this builder session belongs to another person");
        EXPECT_THAT(ask("cy@example.com", name, nullptr).refusal.value_or(""), StartsWith("right 'schema' missing"));
        EXPECT_EQ(call(name, {{"session", "7"}}), "no builder session '7': `connector_builder_open` starts one");
    }
}

TEST_F(Builder, ASessionReachesNothingOfAConnectorThatIsHiddenByNow) {
    const auto refused = StartsWith("connector 'crm' reads data that your rights");
    // Has no WHERE, so the change applies to everyone in the table, the session's creator
    // included.
    const auto hide = [&](const char* hidden) { execute(fmt::format("UPDATE _tavro_people SET hidden='{}'", hidden)); };
    reach_build();
    // This session was opened for `crm` before the connector existed. The second one then creates
    // it, so the first must be refused because of a connector that it did not make itself.
    const auto waiting = id;
    reach_build();
    define(stream("deals"),
           R"({"auth_check":{"path":"/me"},"auth":{"kind":"bearer","secret":"token"},"secrets":[{"name":"token"}]})");
    call("connector_stream_set", {{"connector", "crm"}, {"stream", stream("leads")}});

    hide(R"(["crm_deals"])");
    // The definition leaves out `leads`, and the usual refusal for that lists the streams it would
    // remove. The hidden data therefore has to be judged first.
    EXPECT_THAT(text_or_empty(define(stream("deals"))), refused) << "it would name the streams of others";
    EXPECT_THAT(text_or_empty(report_built("deals")), refused);
    EXPECT_THAT(text_or_empty(open(R"({"mode":"modify","connector":"crm"})")), refused);
    EXPECT_THAT(text_or_empty(call("connector_builder_step", {{"session", waiting}})), refused)
        << "this session would change what another one has made";

    // Lifted for a moment, so that the session can reach its check and store a first value. After
    // hiding again, the second value must not replace it.
    hide("[]");
    report_built("deals");
    ASSERT_EQ(app(R"({"op":"secrets","values":{"token":"first"}})")["phase"], "verify");
    hide(R"(["crm_deals"])");
    EXPECT_THAT(text_or_empty(app(R"({"op":"secrets","values":{"token":"second"}})")), refused);
    EXPECT_THAT(stored("SELECT vals FROM _tavro_connector_secrets"), HasSubstr("first"));

    // The site shows its data without any mask.
    execute("UPDATE _tavro_connectors SET spec=json_set(spec, '$.base_url', 'https://api.crm.localhost')");
    // The session keeps the default domain crm.localhost, and `crm` now answers at its subdomain
    // api.crm.localhost. The refusal therefore names `crm`, although this session builds a
    // connector called `site`.
    open(R"({"source":"site","connector":"site"})");
    EXPECT_THAT(text_or_empty(app(R"({"op":"learn_start"})")), refused);
    // Puts the phase into the row directly, as the refused `learn_start` cannot get there. Reading
    // the site's calls must be judged again by itself.
    execute("UPDATE _tavro_builder SET state=json_set(state, '$.phase', 'learn') WHERE connector='site'");
    EXPECT_THAT(text_or_empty(act({{"op", "site_calls"}})), refused);
}

TEST_F(Builder, TheSecretsGoToTheConnectionThatTheSessionReadsWith) {
    reach_build();
    define(stream("deals"),
           R"({"auth_check":{"path":"/me"},"auth":{"kind":"bearer","secret":"token"},"secrets":[{"name":"token"}]})");
    const auto admin = Caller::administrator(store);
    auto& tokens = state.providers.connectors.tokens;
    // "Sales" already holds a token while the default connection "Empty" does not. The session
    // must still ask the person, and must write to "Empty" alone: the slots are judged by the
    // default connection, not by whichever one is filled.
    save_connection(tokens, admin, "crm", {std::nullopt, "Sales", {{"token", "refused"}}});
    save_connection(tokens, admin, "crm", {std::nullopt, "Empty", Json::object()});
    connection_set_default(admin, "crm", "Empty");
    EXPECT_EQ(report_built("deals")["waiting_for"], "the person to type the secrets in the screen");
    app(R"({"op":"secrets","values":{"token":"better"}})");
    EXPECT_EQ(stored("SELECT group_concat(connection || vals) FROM _tavro_connector_secrets"),
              R"(Sales{"token":"refused"},Empty{"token":"better"})");
}

TEST_F(Builder, RefusesBadResearchByItsFieldAndChangesNothing) {
    open();
    // A report for another task is answered with an object that carries a message and the task,
    // unlike a bad value, which is answered with a text.
    EXPECT_EQ(report("entity", "{}")["message"],
              "That report was not expected now (the task is 'docs'): nothing changed.");
    const std::string docs = "result.docs_url: the address of the LATEST official documentation of the API (https): ";
    expect_refused_reports("docs", {{"{}", docs + "not a valid address"},
                                    {R"({"docs_url":"http://d.example"})", docs + "must be https"},
                                    {R"({"docs_url":"https://d.example:8443"})", docs + "the host must be a DNS name"},
                                    {R"({"docs_url":"https://d.example","api_base_url":"http://a.example"})",
                                     "result.api_base_url: where the API answers"}});
    for (const std::string address : {" ", "http://127.0.0.1:8080"}) {
        open(json_text({{"name", "Crm " + address}}));
        const Json found = {{"docs_url", "https://d.example"}, {"api_base_url", address}};
        EXPECT_EQ(report("docs", json_text(found))["task"]["kind"], "auth_methods") << address;
    }

    // Puts a valid entry first and the altered one second, so the refusal has to name index 1 and
    // not merely the list. Changing the entry to 7 makes it no object at all, and its kind then
    // reads as ''.
    const auto second = [](std::string_view changes) {
        return json_text({{"methods", Json::array({*parse_json(kMethod), changed(*parse_json(kMethod), changes)})}});
    };
    expect_refused_reports(
        "auth_methods",
        {{R"({"methods":{"kind":"token"}})", "result.methods: 1 to 8 entries"},
         {json_text({{"methods", std::vector<Json>(9, *parse_json(kMethod))}}), "result.methods: 1 to 8 entries"},
         {second("7"), "result.methods[1].kind '': one of token, api_key, basic, login_password, oauth2_client_"},
         {second(R"({"label":" "})"), "result.methods[1].label: "},
         {second(R"({"how_to_get_url":"javascript://a.example/"})"), "result.methods[1].how_to_get_url: "},
         {second(json_text({{"how_to_get_summary", std::string(401, 'x')}})), "result.methods[1].how_to_get_summary"}});
    report("auth_methods", second("{}"));

    EXPECT_EQ(app(R"({"op":"answer","step":"entities"})"), "nothing to answer now");
    // Two methods are listed, so 0 and 1 are valid. The last index is 2^64 - 1, which would turn
    // into -1 if it were narrowed to a signed 64-bit number.
    for (const std::string index : {"-1", "2", "18446744073709551615"}) {
        EXPECT_EQ(app(R"({"op":"answer","step":"auth","index":)" + index + "}"),
                  "`index`: one of the listed ways to authenticate");
    }
    choose_sign_in();
    expect_refused_reports("entities", {{R"({"entities":[]})", "result.entities: 1 to 60 entries"},
                                        {R"({"entities":[{"name":"a"},{"name":"2nd"}]})", "result.entities[1].name: "},
                                        {R"({"entities":["deals"]})", "result.entities[0].name: "}});
    report("entities", R"({"entities":[{"name":"deals"}]})");
    // Unlisted names are dropped, but here nothing is left after that, so the answer is refused
    // instead of starting an empty queue.
    EXPECT_EQ(app(R"({"op":"answer","step":"entities","names":["leads"]})"),
              "`names`: at least one of the listed entities");
}

TEST_F(Builder, TakesOnlyAStreamThatFollowsTheApisModel) {
    reach_build();
    const std::string done = R"({"entity":"deals","status":"done","stream":"deals"})";
    // Reported before anything is defined, so `done` fails because the connector is missing. After
    // `leads` is defined the same report fails because of the stream.
    expect_refused_reports("entity", {{R"({"entity":"leads"})", "result.entity must be 'deals'"},
                                      {R"({"entity":"deals","status":"ok"})", "result.status: done or failed"},
                                      {done, "the connector 'crm' does not exist yet"}});
    define(stream("leads"));
    expect_refused_reports(
        "entity", {{done, "the connector 'crm' has no stream 'deals'"},
                   {R"({"entity":"deals","status":"done","stream":"leads"})", "the stream must be named 'deals'"}});
    // Each case breaks one rule, and the stream is removed afterwards so that the next begins
    // without it. In the mapping, `city` passes as the last part of address.City in lower case and
    // `a_b` as the whole path of a.b; `first_name` is neither, so it alone is named.
    for (const auto& [changes, refusal] : std::vector<Case>{
             {R"({"target_table":"deals"})", "the target_table must be 'crm_deals' (<connector>_<object as the API"},
             {R"({"batching":null})", "the stream 'deals' must declare how it gets many records per call"},
             {R"({"mapping":{"first_name":"properties.firstname","city":"address.City","a_b":"a.b"}})",
              "every column must be named as the API names the property it comes from: 'first_name' (from "
              "'properties.firstname') should be 'firstname' or 'properties_firstname'. Fix"}}) {
        ASSERT_TRUE(act({{"op", "stream_set"}, {"stream", stream("deals", changes)}}).is_object()) << changes;
        expect_refused_reports("entity", {{done, refusal}});
        act({{"op", "stream_remove"}, {"stream", "deals"}});
    }

    // With nothing built, the person chooses again.
    EXPECT_EQ(report("entity", R"({"entity":"deals","status":"failed"})")["waiting_for"],
              "the person to choose what to bring in");
}

TEST_F(Builder, LongNamesGetATableThatCanExist) {
    // The full name would have 61 characters (30 + 1 + 30). The entity's part is cut to 10, which
    // gives 41, and the connector's part stays whole. The task hands this name to the agent, and
    // the stream must use exactly that one.
    const std::string connector(30, 'c'), entity(30, 'e'), table = connector + "_" + std::string(10, 'e');
    reach_build(entity, json_text({{"connector", connector}}));
    EXPECT_EQ(step()["task"]["report"]["result"]["table"], table);
    define(stream(entity, json_text({{"target_table", table}})));
    EXPECT_EQ(report_built(entity)["task"]["kind"], "verify");
}

TEST_F(Builder, TellsTheAgentOfASignInThatIsStillMissing) {
    reach_build();
    // With the authorization_code grant the two typed secrets do not give access yet: the person
    // also has to sign in, which yields a refresh token.
    const Json oauth = {{"auth",
                         {{"kind", "oauth2"},
                          {"grant", "authorization_code"},
                          {"authorize_url", provider.url("/authorize")},
                          {"token_url", provider.url("/token")}}},
                        {"auth_check", {{"path", "/me"}}},
                        {"secrets", {{{"name", "client_id"}}, {{"name", "client_secret"}}}}};
    ASSERT_TRUE(define(stream("deals"), json_text(oauth)).is_object());
    report_built("deals");
    app(R"({"op":"secrets","values":{"client_id":"a","client_secret":"b"}})");
    EXPECT_THAT(instructions(step()), HasSubstr("secrets. The sign-in to Crm is still missing: ask the person"));
    // Stands in for a finished sign-in by storing a refresh token in the connection. The warning
    // has to go away by itself at the next step.
    with_writer(store, "admin", [](db::Connection& db) {
        connection_secrets_merge(db, "crm", "default", {{kRefreshToken, "r"}});
    });
    EXPECT_THAT(instructions(step()), HasSubstr("The person entered the secrets. For each stream"));
}

TEST_F(Builder, ACheckRefusesAStreamThatReadsOneByOne) {
    reach_build();
    // One request per id, one record per request. The trial stops after two of the three, hence 2
    // calls for 2 records, or one record per call, which is the verdict "unit".
    const auto slow = stream(
        "deals",
        R"({"code":"function run(ctx) { for (const id of [1, 2, 3]) { ctx.http.get('/d/' + id); ctx.emit({id}) } }"})");
    define(slow);
    report_built("deals");
    act({{"op", "run"}, {"stream", "deals"}});
    EXPECT_THAT(text_or_empty(report("verify", R"({"status":"ok"})")),
                StartsWith("batch first: deals: 2 calls for 2 record(s). These streams"));
    EXPECT_EQ(app()["entity_status"]["deals"]["efficiency"]["verdict"], "unit");
    EXPECT_EQ(app()["verify"], nullptr);

    // Declaring `per_record` with a reason lifts the refusal. The check is reported as "partial"
    // because the changed stream has had no new dry run, which "ok" would require.
    act({{"op", "stream_set"}, {"stream", changed(slow, R"({"batching":{"strategy":"per_record","why":"no list"}})")}});
    EXPECT_EQ(report("verify", R"({"status":"partial"})")["status"], "done");
}

// A trial ends after two calls, often before the first record.
TEST_F(Builder, ACheckCountsTheRecordsOfACall) {
    reach_build();
    define(stream("deals"));
    report_built("deals");
    const auto verdict = [&](const std::string& code) {
        // Queues a page of one record for both calls of the trial, so the two variants differ only
        // in when they hand over their records.
        for (int i = 0; i < 2; ++i) provider.queue({test::Reply::json(*parse_json(R"([{"id":1}])"))});
        act({{"op", "stream_set"},
             {"stream", stream("deals", json_text({{"code", "function run(ctx) {" + code + "}"}}))}});
        return act({{"op", "run"}, {"stream", "deals"}})["result"]["result"]["efficiency"]["verdict"];
    };
    // The loop asks for 39 pages. Emitting at once gives one record per call, so "unit".
    // Collecting first means that the trial ends before any record comes out, so nothing can be
    // judged and the verdict is "n/a", which does not block the check.
    const auto pages = [](const std::string& take) {
        return "const all = []; for (let page = 1; page < 40; page++) { const list = ctx.http.get('/d', {page}).json; " +
               take + " } return all";
    };
    EXPECT_EQ(verdict(pages("ctx.emit(list)")), "unit");
    EXPECT_EQ(verdict(pages("all.push(...list)")), "n/a");
    EXPECT_EQ(report("verify", R"({"status":"partial"})")["status"], "done");
}

TEST_F(Builder, AStreamThatWasRemovedAndAddedAgainIsChecked) {
    reach_build();
    define(stream("deals"));
    report_built("deals");
    // Keeps the connector from becoming empty. `leads` was not among the chosen entities, so once
    // `deals` is removed the check still finds no stream built. Adding `deals` again restores
    // "done" without a new report, but its dry run is due again.
    act({{"op", "stream_set"}, {"stream", stream("leads")}});
    act({{"op", "stream_remove"}, {"stream", "deals"}});
    EXPECT_EQ(app()["entity_status"]["deals"]["state"], "failed");
    EXPECT_THAT(text_or_empty(report("verify", R"({"status":"ok"})")), StartsWith("no stream is built"));
    act({{"op", "stream_set"}, {"stream", stream("deals")}});
    EXPECT_EQ(app()["entity_status"]["deals"]["state"], "done");
    EXPECT_THAT(text_or_empty(report("verify", R"({"status":"ok"})")), HasSubstr("dry run of each stream must end"));
}

TEST_F(Builder, AShortListIsReadWhole) {
    reach_build();
    // One record and then an empty page: two calls for one record give 0.5 per call. That alone
    // would look like reading one by one, but the stream came to its own end within the trial, so
    // the verdict is "n/a" and the check passes.
    provider.queue({test::Reply::json(*parse_json(R"([{"id":1}])")), test::Reply::json(Json::array())});
    const Json code = {{"code",
                        "function run(ctx) { for (let page = 1, list; ; page++) { "
                        "list = ctx.http.get('/d', {page}).json; if (!list.length) return; ctx.emit(list) } }"}};
    define(stream("deals", json_text(code)));
    report_built("deals");
    const Json run = act({{"op", "run"}, {"stream", "deals"}})["result"]["result"];
    EXPECT_EQ(json_text(run["efficiency"]), R"({"records_per_call":0.5,"verdict":"n/a"})");
    EXPECT_EQ(report("verify", R"({"status":"ok"})")["status"], "done");
}

TEST_F(Builder, BelievesACheckOnlyAfterCleanDryRuns) {
    reach_build();
    define(stream("deals"));
    report_built("deals");
    const std::string refusal =
        "the newest dry run of each stream must end as 'ok', in the connector's current version, "
        "and that of deals did not";
    const auto ok = [&] { return report("verify", R"({"status":"ok"})"); };
    const auto run = [&] { return act({{"op", "run"}, {"stream", "deals"}})["result"]["result"]["status"]; };
    // Goes through the ways in which "ok" is not believed: no run yet, a newest run that failed
    // after a good one, and a good run of an older version. Another dry run clears the second
    // case, since the newest run decides.
    EXPECT_THAT(text_or_empty(ok()), StartsWith(refusal));
    EXPECT_EQ(run(), "ok");
    provider.queue({test::Reply::status(403)});
    EXPECT_EQ(run(), "failed");
    EXPECT_THAT(text_or_empty(ok()), StartsWith(refusal));
    EXPECT_EQ(run(), "ok");
    act({{"op", "stream_set"}, {"stream", stream("deals", R"({"code":"function run() { never }"})")}});
    EXPECT_THAT(text_or_empty(ok()), StartsWith(refusal));
    EXPECT_THAT(text_or_empty(report("verify", R"({"status":"partial"})")["message"]),
                StartsWith("The connector is built, but not all of it is checked"));
}

TEST_F(Builder, AllowsEachOpInItsPhases) {
    // While the person is due there is no task for the agent, so the reminder says null. Reading a
    // guide is still allowed, but defining is not.
    reach_auth_choice();
    EXPECT_THAT(text_or_empty(act({{"op", "guide"}})["reminder"]), StartsWith("You are on the task null: "));
    EXPECT_THAT(text_or_empty(define(stream("deals"))), EndsWith("is built (the task is 'waiting for the person')"));
    // Opens a fresh session at the task "entity", where defining is allowed and everything that
    // needs access is not. Names of operations are case-sensitive, in the agent's tool as in the
    // screen's.
    reach_build();
    for (const auto& [action, refusal] : std::vector<Case>{
             {"{}", "`do` needs an `op`: guide | scaffold"},
             {R"({"op":"Run"})", "unknown op 'Run': guide | scaffold"},
             {R"({"op":"guide","topic":"publish"})", "`topic`: connectors | modeling | sealed | sync | writes"},
             {R"({"op":"run"})",
              "`run` is not available now: a dry run needs the access that the person types (the task is 'entity')"},
             {R"({"op":"call"})", "`call` is not available now"},
             {R"({"op":"site_try"})", "`site_try` is not available now"},
             {R"({"op":"define","spec":{"auth":{"kind":"mcp_oauth"}}})",
              "auth.kind mcp_oauth is made when a person signs in"},
             {R"({"op":"define","spec":{"auth":{"kind":"bearer"}}})", "the spec needs `auth_check: {path, query?"},
         })
        EXPECT_THAT(text_or_empty(act(*parse_json(action))), StartsWith(refusal)) << action;
    EXPECT_EQ(app(R"({"op":"State"})"),
              "unknown op 'State' (state, answer, secrets, open_browser, install_extension, learn_start)");
    for (const std::string op : {"open_browser", "install_extension", "learn_start"})
        EXPECT_THAT(text_or_empty(app(json_text({{"op", op}}))), testing::ContainsRegex("first step|browser is ready"));
}

TEST_F(Builder, ChangesAConnectorWithoutItsSignInOrItsDefinition) {
    // The connector is made outside the builder, so no documentation address is known and the
    // session has to ask for it. After that it goes straight to the entities: the sign-in stays as
    // it is, and `items` is named so that it is not listed again.
    call("connector_define", {{"name", "crm"}, {"spec", test::connector_spec()}});
    EXPECT_THAT(instructions(open(R"({"mode":"modify","connector":"crm"})")),
                EndsWith("screen. The connector 'crm' exists and is being modified: its documentation address was not "
                         "recorded."));
    EXPECT_THAT(text_or_empty(define(stream("deals"))), StartsWith("the connector 'crm' exists: add or replace one"));
    EXPECT_THAT(instructions(report("docs", R"({"docs_url":"https://d.example"})")),
                EndsWith("(its reference page). Already built, do not list them again: items."));
    EXPECT_EQ(app()["auth_choice"]["kind"], "(unchanged)");
}

TEST_F(Builder, HasThePoliciesCheckedAgainstItsTables) {
    // Writes an active policy straight into the tables. Both ways of adding a table, a whole
    // definition and a single stream, must then leave a task about that table.
    execute(R"(INSERT INTO _tavro_policies(name,kind,principal,active_version) VALUES('p','team','North',1);
        INSERT INTO _tavro_policy_versions(name,version,text,spec,status,snapshot)
            VALUES('p',1,'','{"tables":{}}','active','{}'))");
    reach_build();
    const auto subjects = [&] { return stored("SELECT group_concat(subject) FROM _tavro_tasks"); };
    define(stream("deals"));
    EXPECT_THAT(subjects(), HasSubstr("crm_deals"));
    act({{"op", "stream_set"}, {"stream", stream("leads")}});
    EXPECT_THAT(subjects(), HasSubstr("crm_leads"));
}

TEST_F(Builder, TheAgentPassesChoicesOnOnlyWhereNoScreenShows) {
    has_screen = false;
    reach_auth_choice(R"({"wanted":["deals"]})");
    const std::string first = R"({"index":0})";
    // Without a screen the agent gets the numbered choices to put to the person. Once the screen's
    // tool has been called, the same report no longer decides, and the session goes on waiting for
    // the person.
    EXPECT_THAT(instructions(step()),
                testing::AllOf(StartsWith("No screen has opened"), HasSubstr("0 = App token (Click. https://docs.")));
    app();
    EXPECT_EQ(report("auth_choice", first)["waiting_for"], "the person to choose how to authenticate");

    // A second session, again without a screen. One method is listed, so index 1 is out of range.
    // The audit below has just the two accepted choices: the refused index and the choice that
    // came after the screen appeared leave no line.
    reach_auth_choice(R"({"name":"Crm 2"})");
    EXPECT_EQ(report("auth_choice", R"({"index":1})"), "`index`: one of the listed ways to authenticate");
    EXPECT_EQ(report("auth_choice", first)["task"]["kind"], "entities");
    EXPECT_THAT(
        instructions(report("entities", R"({"entities":[{"name":"deals","description":"Sales"},{"name":"a"}]})")),
        HasSubstr("deals (Sales) | a ()."));
    EXPECT_THAT(instructions(report("entity_choice", R"({"names":["deals"]})")),
                HasSubstr("the person types them in the console"));
    EXPECT_EQ(stored("SELECT group_concat(summary, '|') FROM _tavro_audit WHERE tool='connector_builder_answer'"),
              "crm_2 auth_choice, via the chat|crm_2 entity_choice, via the chat");
}

TEST_F(Builder, AnOpJudgesItsArgumentsLikeItsTool) {
    reach_build();
    const auto spec = connector_of(stream("deals"));
    // An object may also arrive as JSON text and is then parsed, but the text "false" is not taken
    // as a boolean: a guess there could decide whether a run writes.
    EXPECT_EQ(act({{"op", "define"}, {"spec", 7}}), "argument `spec` must be an object, not 7: nothing was done");
    EXPECT_TRUE(act({{"op", "define"}, {"spec", json_text(spec)}}).is_object());
    report_built("deals");
    EXPECT_EQ(act({{"op", "run"}, {"stream", "deals"}, {"dry_run", "false"}}),
              "argument `dry_run` must be true or false, not a text: nothing was done");
    EXPECT_EQ(act({{"op", "call"}, {"path", "/deals"}, {"query", Json::array({"top"})}}),
              "argument `query` must be an object, not a list: nothing was done");
}

// Ana and Bob connect the same tool at the same time.
TEST_F(Builder, ASecondBuilderChangesTheConnectorOfTheFirst) {
    // Both sessions start before `crm` exists, so both were told to create it. `caller` and `id`
    // have to change together below, as a session answers its creator only.
    reach_build();
    const auto anas = id;
    caller = "bob@example.com";
    reach_auth_choice();
    reach_build("leads");
    const auto bobs = id;

    caller = "ana@example.com";
    id = anas;
    define(stream("deals"));
    EXPECT_EQ(report_built("deals")["task"]["kind"], "verify");
    report("verify", R"({"status":"ok"})");
    const auto version = stored("SELECT max(version) FROM _tavro_connectors WHERE name='crm'");

    caller = "bob@example.com";
    id = bobs;
    // Ana was first, so Bob's whole definition must not replace hers, and the unchanged version
    // shows that nothing was written. Adding just his stream leaves both in place.
    EXPECT_THAT(text_or_empty(define(stream("leads"))), StartsWith("the connector 'crm' exists: add or replace one"));
    EXPECT_EQ(stored("SELECT max(version) FROM _tavro_connectors WHERE name='crm'"), version);
    ASSERT_TRUE(act({{"op", "stream_set"}, {"stream", stream("leads")}}).is_object());
    EXPECT_EQ(report_built("leads")["task"]["kind"], "verify");
    EXPECT_EQ(stored("SELECT group_concat(value ->> 'name') FROM _tavro_connectors, json_each(spec, '$.streams')"),
              "deals,leads");
}

TEST_F(Builder, ADefinitionRemovesNoStreamOfOthers) {
    reach_build();
    // The session's own earlier attempt may be replaced freely. `leads` comes from another tool,
    // so the third definition is refused, and the refusal names `leads` but not `misnamed`.
    define(stream("misnamed"));
    define(stream("deals"));
    call("connector_stream_set", {{"connector", "crm"}, {"stream", stream("leads")}});
    EXPECT_THAT(text_or_empty(define(stream("deals"))),
                StartsWith("this definition would remove what others have added to 'crm': put the streams leads into"));
}

TEST_F(Builder, ACheckIsBelievedOnlyForStreamsThatExist) {
    reach_build();
    define(stream("deals"));
    report_built("deals");
    const std::string missing = "the connector 'crm' has no stream '";
    EXPECT_THAT(text_or_empty(report("verify", R"({"status":"ok","streams":[{"stream":"leads","status":"ok"}]})")),
                StartsWith(missing + "leads'"));
    // Removes `deals` behind the session's back with the ordinary tool. The session still counts
    // it as built, so the check has to look at the connector itself and not at its own record.
    call("connector_stream_set", {{"connector", "crm"}, {"stream", stream("leads")}});
    call("connector_stream_remove", {{"connector", "crm"}, {"stream", "deals"}});
    EXPECT_THAT(text_or_empty(report("verify", R"({"status":"ok"})")), StartsWith(missing + "deals'"));
    EXPECT_EQ(app()["phase"], "verify");
}

TEST_F(Builder, TheSixthEmptyWaitPausesAndTheNextCallResumes) {
    reach_auth_choice();
    app();
    // Starts at 2 because the report of the methods has already waited once. These four bring the
    // count to 5, and the next step is the sixth.
    for (int wait = 2; wait <= 5; ++wait) {
        EXPECT_THAT(json_text(step()),
                    HasSubstr(json_text(id) + R"(,"message":"The person has not answered yet (wait )" +
                              std::to_string(wait) + " of 6)."));
    }
    EXPECT_EQ(step()["status"], "paused");
    // Neither an operation that is not available now nor a look from the screen ends the pause.
    // The next plain step does, and the count starts again at 1.
    act({{"op", "run"}});
    EXPECT_EQ(app()["paused"], true);
    EXPECT_EQ(json_text(overview()["connectors"][0]["building"]), R"({"phase":"auth_choice","paused":true})");
    EXPECT_THAT(text_or_empty(step()["message"]), HasSubstr("(wait 1 of 6)"));
    EXPECT_EQ(app()["paused"], false);
}

TEST_F(Builder, AfterAPauseTheAgentAsksWhereNoScreenShowsAnyMore) {
    reach_auth_choice();
    while (step()["status"] != "paused") continue;
    // The screen was seen before the pause, so this choice is not taken at once: the answer makes
    // asking the person the agent's task. When the screen calls again, the session goes back to
    // plain waiting.
    EXPECT_EQ(report("auth_choice", R"({"index":0})")["task"]["kind"], "auth_choice") << "a screen may still be open";
    app();
    EXPECT_EQ(step()["status"], "waiting");
}

TEST_F(Builder, AnEndlessWaitEndsWithTheAnswerOrTheServer) {
    reach_auth_choice();
    // Set only after the helper, whose last report waits as well and would block for good. Adding
    // this maximum to a clock's current time would overflow, so the wait cannot be treated as an
    // ordinary deadline.
    settings.builder_wait = std::chrono::milliseconds::max();
    auto waiting = std::async(std::launch::async, [&] { return step(); });
    EXPECT_EQ(waiting.wait_for(100ms), std::future_status::timeout);
    choose_sign_in();
    EXPECT_EQ(waiting.get()["task"]["kind"], "entities");

    waiting = std::async(std::launch::async, [&] { return report("entities", R"({"entities":[{"name":"a"}]})"); });
    // The stop must come after the report is stored and its wait is due, otherwise it would not
    // test the end of a wait.
    ASSERT_TRUE(test::eventually([&] { return app()["phase"] == "entity_choice"; }));
    state.stop.raise();
    EXPECT_EQ(waiting.get()["status"], "waiting");
}

TEST_F(Builder, AWaitThatEndsDoesNotUndoAChoiceOfTheLastMoment) {
    reach_auth_choice();
    // Declared outside the lambda on purpose: the future of `std::async` blocks in its destructor
    // until the task ends, and the task needs the writer that the lambda holds, so a local one
    // would deadlock.
    std::future<Json> waiting;
    with_writer(store, "system", [&](db::Connection& db) {
        // The wait ends meanwhile, and needs the writer to be counted.
        waiting = std::async(std::launch::async, [&] { return step(); });
        // 300 ms is well past the 50 ms wait, so the step is now stuck on the writer. The phase is
        // then changed under its feet, and it must read the state again instead of saving the one
        // it waited with.
        EXPECT_EQ(waiting.wait_for(300ms), std::future_status::timeout);
        db.batch("UPDATE _tavro_builder SET state=json_set(state, '$.phase', 'entities')");
    });
    EXPECT_EQ(waiting.get()["task"]["kind"], "entities");
    EXPECT_EQ(app()["phase"], "entities");
}

TEST_F(Builder, ADamagedStateReadsAsEmpty) {
    open();
    // One text is no JSON, the other is valid JSON but no object. Both read as a session without a
    // phase, where nothing fails but operations are not available.
    for (const std::string state : {"{", "[1]"}) {
        execute("UPDATE _tavro_builder SET state='" + state + "'");
        EXPECT_EQ(app()["phase"], "");
        EXPECT_THAT(text_or_empty(act({{"op", "call"}})), StartsWith("`call` is not available now"));
        EXPECT_EQ(report("", "{}")["waiting_for"], "the person");
    }
}

TEST_F(Builder, TheLogKeepsItsLastThirtyLines) {
    reach_build();
    define(stream("deals"));
    report_built("deals");
    // A failed check leaves the phase as it is, so it can be reported again and again. Thirty of
    // them push out whatever the earlier steps have logged.
    for (int i = 0; i < 30; ++i) report("verify", R"({"status":"failed"})");
    EXPECT_EQ(app()["log"], Json(std::vector<Json>(30, "Check: failed")));
}

TEST_F(Builder, TheOverviewShowsWhatIsBeingBuilt) {
    call("connector_define", {{"name", "shop"}, {"spec", test::connector_spec()}});
    open(R"({"name":"Old"})");
    // Applies to all sessions, so it has to run before the current one is opened. After four days
    // without a change the session "Old" is no longer listed.
    execute("UPDATE _tavro_builder SET updated_at=datetime('now','-4 days')");
    open();
    // Nothing is defined yet, so the entry comes from the session alone and its version is null.
    EXPECT_EQ(json_text(overview()["connectors"][0]),
              R"({"name":"crm","label":"Crm","version":null,"connected":false,"host":"crm.localhost","docs_host":null,)"
              R"("phase":"docs","paused":false,"building":{"phase":"docs","paused":false}})");
    EXPECT_FALSE(overview()["connectors"][1].contains("building"));

    // A second session for `crm`. Together with the defined connector it still makes one entry,
    // beside `shop`, and shows the newer session's phase. When that one is finished the mark goes
    // away, although the first is still at its documentation.
    reach_build();
    define(stream("deals"));
    EXPECT_EQ(overview()["connectors"].size(), 2);
    EXPECT_EQ(overview()["connectors"][0]["version"], 1);
    EXPECT_EQ(overview()["connectors"][0]["phase"], "build");
    report_built("deals");
    report("verify", R"({"status":"partial"})");
    EXPECT_FALSE(overview()["connectors"][0].contains("building"));
}

}  // namespace
}  // namespace tavro
