/*
 * Follows the connections of a connector, each with its own secrets, through naming, checking,
 * change of default, audit and display. A test defines the connector crm first, then changes
 * connections through the inherited helpers or raw requests, and reads the outcome back from the
 * list of connections or an overview. The inherited provider plays the service, and what a test
 * puts at /me decides how a check ends. State adds up within a test, so later lines build on the
 * connections that earlier ones made.
 */
#include "support/provider_server.h"

namespace tavro::test {
namespace {

using testing::HasSubstr;
using testing::Not;

struct Connections : ProviderServer {
    // The codes, the default with a star.
    std::string codes() {
        std::string text;
        for (auto& entry : connections())
            text += entry["connection"].get<std::string>() + (entry["default"] ? "* " : " ");
        return text;
    }
    // Names no connection, which makes save create one; with a connection in the body, save
    // changes the label of that one instead.
    Json add(const std::string& label) { return act(json_text({{"action", "save"}, {"label", label}})); }
};

TEST_F(Connections, OneBadSecretStoresNothing) {
    define(R"({"secrets":[{"name":"token"},{"name":"spare"}],"auth":{"kind":"bearer","secret":"token"}})");
    const std::string bad_value = "secret 'spare': a non-empty text of at most 4000 characters";
    EXPECT_EQ(set_secrets({{"token", "t"}, {"__refresh_token", "t"}}),
              R"(unknown secret '__refresh_token': declared secrets are ["token", "spare"])");
    // Each bad value travels with a good token, and the token must not be stored either: it is
    // still listed as missing afterwards. The three values are empty, not a text, and one
    // character over 4000.
    for (const Json& value : {Json(""), Json(7), Json(std::string(4001, 'x'))})
        EXPECT_EQ(set_secrets({{"token", "t"}, {"spare", value}}), bad_value);
    EXPECT_EQ(set_secrets({{"token", "t"}}, "No Code"), "connection name: a-z, 0-9, _");
    EXPECT_EQ(act(R"({"action":"save","label":"New","values":{"token":"t","spare":""}})"), bad_value);
    EXPECT_EQ(codes(), "default* ");
    EXPECT_EQ(tool("connector_authenticate")["secrets_missing"], json(R"(["token"])"));

    set_secrets({{"token", "t"}});
    // The longest value allowed. The answer names the token as well, so setting one secret leaves
    // the other in place.
    EXPECT_EQ(set_secrets({{"spare", std::string(4000, 'x')}}),
              json(R"({"connector":"crm","connection":"default","secrets_set":["spare","token"]})"));
    EXPECT_EQ(tool("connector_authenticate")["status"], "connected");
}

TEST_F(Connections, GetTheirCodesFromTheirLabelsAndKeepTheDefault) {
    define(kBearerAuth);
    // The label is trimmed, and the code is made from it: ü becomes u, the run of space, slash and
    // space becomes one underscore, and the final mark is dropped.
    EXPECT_EQ(
        add(" Süd / Sales! "),
        json(R"({"connector":"crm","connection":"Sud_Sales","label":"Süd / Sales!","created":true,"check":null})"));
    // Sud_sales would differ from Sud_Sales in letter case alone, so the code gets a number. The
    // label itself is new and therefore accepted; sud-SALES below repeats it in other letter case
    // and is refused.
    EXPECT_EQ(add("Sud-sales")["connection"], "Sud_sales_2");
    EXPECT_EQ(add(std::string(60, 'z'))["connection"], std::string(41, 'z'));
    set_secrets({{"token", "t"}}, "a");
    // The list goes by code, not by age: a was made last and stands before the z's. The first
    // connection made got the star.
    EXPECT_EQ(codes(), "Sud_Sales* Sud_sales_2 a " + std::string(41, 'z') + " ");

    const std::pair<const char*, const char*> refusals[] = {
        {R"({"action":"Save"})", "action: save | delete | default | check | schedule | schedule_enable"},
        {R"({"action":"save","label":" "})", "a name of 1 to 60 characters is required"},
        {R"({"action":"save","label":"!?"})", "the name needs at least one letter or digit"},
        {R"({"action":"save","label":"sud-SALES"})",
         "a connection called 'sud-SALES' already exists on crm: choose another name"},
        {R"({"action":"save","label":"B","connection":"b"})", "no connection 'b' on crm"},
        {R"({"action":"default","connection":"b"})", "no connection 'b' on crm"},
        {R"({"action":"check","connection":"b"})", "no connection 'b' on crm"},
        {R"({"action":"delete"})", "no connection '' on crm"},
        {R"({"action":"delete","connector":"x"})", "unknown connector 'x': `connector_list`"},
    };
    for (const auto& [body, text] : refusals) EXPECT_EQ(act(body), text);

    act(json_text({{"action", "delete"}, {"connection", std::string(41, 'z')}}));
    // Deleting the default hands the star to Sud_sales_2, the first of those left.
    act(R"({"action":"delete","connection":"Sud_Sales"})");
    EXPECT_EQ(codes(), "Sud_sales_2* a ");
    act(R"({"action":"default","connection":"a"})");
    EXPECT_EQ(act(R"({"action":"save","connection":"Sud_sales_2","label":"North"})")["created"], false);
    EXPECT_EQ(codes(), "Sud_sales_2 a* ");
    // A connection is also found by its label, whatever the letter case. The word default stands
    // for the one with the star, here a, as no connection has that code.
    EXPECT_EQ(tool("connection_check", R"({"connection":"NORTH"})")["connection"], "Sud_sales_2");
    EXPECT_EQ(tool("connection_check", R"({"connection":"default"})")["connection"], "a");
}

TEST_F(Connections, GetNoTwinThatDiffersOnlyInLetterCase) {
    define(kBearerAuth);
    add("Work");
    add("Default");
    EXPECT_EQ(set_secrets({{"token", "t"}}, "work")["connection"], "Work");
    // Here a connection does have the code Default, and it gets the secrets although Work carries
    // the star.
    EXPECT_EQ(set_secrets({{"token", "t"}})["connection"], "Default");
    EXPECT_EQ(codes(), "Default Work* ");
}

TEST_F(Connections, AreCheckedAtTheProvider) {
    define("{}");
    // Without auth there is nothing to check, so ok is null, neither passed nor failed, and no
    // check is recorded.
    EXPECT_EQ(tool("connection_check")["ok"], nullptr);
    EXPECT_EQ(connections()[0]["last_check"], nullptr);

    define(kBearerAuth);
    EXPECT_THAT(json_text(tool("connection_check")),
                HasSubstr(R"("ok":false,"detail":"could not check: missing secrets for connector 'crm')"));
    // The account contains the secret's own text, which comes back masked: ana@top-secret turns
    // into ana@***.
    provider.on("/me", Reply::json({{"user", {{"email", "ana@top-secret"}}}}));
    EXPECT_EQ(act(R"({"action":"save","label":"Work","values":{"token":"top-secret"}})")["check"],
              json(R"json({"connector":"crm","connection":"Work","checked":true,"ok":true,
                       "detail":"accepted (HTTP 200)","account":"ana@***","refused":false})json"));
    // A status of 200 is not enough: the definition names a place in the answer where the account
    // must stand, and this body has nothing there.
    provider.on("/me", Reply::json({{"ok", false}, {"error", "invalid_auth"}}));
    EXPECT_EQ(tool("connection_check", R"({"connection":"work"})")["detail"],
              "HTTP 200, but nothing at auth_check.account_path");

    // Lays two keys over auth_check and keeps the rest, so /me is asked again, now with n=1. As
    // 204 is the one status accepted from here on, the provider's 200 counts as refused.
    define(json_text(changed(json(kBearerAuth), R"({"auth_check":{"ok_status":[204],"query":{"n":1}}})")));
    EXPECT_EQ(tool("connection_check", R"({"connection":"work"})")["account"], nullptr);
    EXPECT_EQ(provider.requests("/me").back().query, "n=1");
    EXPECT_EQ(connections()[0]["last_check"]["detail"], "refused by the service (HTTP 200)");
}

TEST_F(Connections, TellTheirAccountOnlyToPeopleWhoSeeAllTheData) {
    define(kBearerAuth);
    set_secrets({{"token", "top-secret"}});
    provider.on("/me", Reply::json({{"user", {{"email", "the-account"}}}}));
    const net::Headers as_bob = {{"x-tavro-workspace", "default"}, {"x-tavro-person", "bob@example.com"}};
    // Bob first has nothing hidden and sees the account. With one column hidden, check answers
    // null for the account, and save, which would set the same secret, is refused.
    for (const Json& hidden : {json("[]"), json(R"(["items.name"])")}) {
        admin("PUT", "/admin/people/bob@example.com", {{"rights", {"schema", "destructive"}}, {"hidden", hidden}});
        for (const char* action : {"check", "save"}) {
            const Json body = changed({{"action", action}, {"connector", "crm"}, {"connection", "default"}},
                                      R"({"label":"Work","values":{"token":"top-secret"}})");
            const auto told_to_the_bound = std::string(action) == "save" ? "keep from you" : R"("account":null)";
            EXPECT_THAT(server.send("POST", "/admin/connections", kServiceToken, json_text(body), as_bob).body,
                        HasSubstr(hidden.empty() ? R"("account":"the-account")" : told_to_the_bound));
        }
    }
}

TEST_F(Connections, ChangeUnderTheNameOfThePersonWhoActs) {
    define(kBearerAuth);
    admin("PUT", "/admin/people/bob@example.com", {{"rights", {"schema", "destructive"}}});
    // The order of the cases matters: work must exist before it can become the default or be
    // deleted. Each change must then be the newest entry of the audit, at index 0.
    const struct {
        const char *method, *path, *body, *audited;
    } cases[] = {
        {"PUT", "/admin/connectors/crm/secrets", R"({"values":{"token":"top-secret"}})", "connector_secrets"},
        {"POST", "/admin/connections", R"({"action":"save","label":"work"})", "connection_added"},
        {"POST", "/admin/connections", R"({"action":"default","connection":"work"})", "connection_default"},
        {"POST", "/admin/connections", R"({"action":"schedule","stream":"items"})", "schedule_connections"},
        {"POST", "/admin/connections", R"({"action":"delete","connection":"work"})", "connection_removed"},
        {"PUT", "/admin/teams/Sales", "{}", "team_set"},
    };
    const auto activity = [&] { return json(server.send("GET", "/admin/overview", kAdminToken).body)["audit"]; };
    for (const auto& [method, path, body, audited] : cases) {
        const auto answer = server.send(method, path, kServiceToken, json_text(changed({{"connector", "crm"}}, body)),
                                        {{"x-tavro-workspace", "default"}, {"x-tavro-person", "bob@example.com"}});
        ASSERT_EQ(answer.status, 200) << answer.body;
        const Json change = activity()[0];
        EXPECT_EQ(change["tool"], audited);
        EXPECT_EQ(change["actor"], "bob@example.com") << audited;
    }
    EXPECT_THAT(json_text(activity()), Not(HasSubstr(R"("actor":"bob@example.com","tool":"console_)")))
        << "a change shows twice";
}

TEST_F(Connections, KeepTheirSecretsOnlyForTheSameHosts) {
    define(kBearerAuth);
    provider.on("/me", Reply::json({{"user", {{"email", "ana@example.com"}}}}));
    set_secrets({{"token", "top-secret"}}, "work");
    tool("connection_check");
    // The host stays, but path and kind of auth change: secret and last check are kept, and the
    // connection is marked for review until its secrets are set again.
    define(json_text(changed(json(kBearerAuth), R"({"auth":{"kind":"header"}})")), "/v2");
    Json kept = connections()[0];
    kept["last_check"].erase("at");
    EXPECT_EQ(kept, json(R"json({"connection":"work","label":"work","default":true,"type":"bearer","connected":true,
        "needs_review":true,"last_check":{"ok":true,"detail":"accepted (HTTP 200)"},"can_check":true})json"));
    set_secrets({{"token", "top-secret"}}, "work");
    EXPECT_EQ(connections()[0]["needs_review"], false);

    // A definition that points at another server drops the secret and the last check while the
    // connection keeps its code and star, and the call stops before a request goes out.
    Peer thief;
    define_connector(agent, "crm", connector_spec(thief.url(), kBearerAuth));
    EXPECT_THAT(json_text(call()), HasSubstr("missing secrets"));
    EXPECT_EQ(codes(), "work* ");
    EXPECT_EQ(connections()[0]["last_check"], nullptr);
    EXPECT_TRUE(thief.requests().empty());
}

TEST_F(Connections, AppearInTheOverviewOfBothScreens) {
    define(json_text(changed(json(kBearerAuth), R"({"docs_url":"https://docs.example.com/api"})")));
    const auto local = [&](const char* path, const char* body) {
        return server.send(*body ? "POST" : "GET", path, kServiceToken, body).body;
    };
    local("/local/connections", R"({"action":"save","connector":"crm","label":"Work"})");
    EXPECT_EQ(local("/local/connectors/secrets", R"({"connector":"crm","values":{"token":"top-secret"}})"),
              R"({"connector":"crm","connection":"Work","secrets_set":["token"]})");
    const Json overview = json(R"({"connectors":[{"name":"crm","version":1,"kind":"api","auth":"bearer",
        "needs":"secrets","connected":true,"host":"127.0.0.1","docs_host":"docs.example.com","login_host":null,
        "secrets":[{"name":"token","label":"token","help":"","set":true}],
        "connections":[{"connection":"Work","label":"Work","default":true,"type":"bearer","connected":true,
            "needs_review":false,"check":null,"can_check":true,"state":"untried","signing_in":false,
            "secrets":[{"name":"token","label":"token","help":"","set":true}]}],
        "has_secrets":true,
        "stream_list":[{"name":"items","table":"items","every_minutes":null,"enabled":false,"paused_reason":null,
            "next_run":null,"tried":false,"connections":null,"connection_in_key":true,"runs":[]}],
        "description":"","streams":1}]})");
    Json shown = admin("GET", "/admin/ui/connectors");
    EXPECT_EQ(json(local("/local/connectors", "")), shown);
    // Takes the reason out of the comparison with the fixed text; the line above has already shown
    // that both screens give the same one.
    shown["connectors"][0]["stream_list"][0]["paused_reason"] = nullptr;
    EXPECT_EQ(shown["connectors"], overview["connectors"]);
    EXPECT_EQ(shown["redirect_uri"], server.url("/oauth/callback"));

    local("/local/spaces", R"({"slug":"empty"})");
    EXPECT_EQ(json(local("/local/connectors?workspace=empty", ""))["connectors"], Json::array());
}

TEST_F(Connections, OnlyTheAdministratorStartsASignIn) {
    define(kBearerAuth);
    const net::Headers as_ana = {{"x-tavro-workspace", "default"}, {"x-tavro-person", "ana@example.com"}};
    EXPECT_EQ(server.send("PUT", "/admin/connectors/crm/secrets", kServiceToken, "{}", as_ana).status, 200);
    // The same person and token may set secrets but not start a sign-in, which answers 403. The
    // three routes after it answer 401 when no token is sent.
    EXPECT_EQ(server.send("POST", "/admin/oauth/crm/start", kServiceToken, "{}", as_ana).status, 403);
    for (const char* path : {"/admin/connections", "/local/connections", "/local/connectors/secrets"})
        EXPECT_EQ(server.send("POST", path, "", "{}").status, 401) << path;
}

}  // namespace
}  // namespace tavro::test
