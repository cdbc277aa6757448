#include <gmock/gmock.h>

#include "support/connector_spec.h"
#include "support/peer.h"
#include "support/stand_in.h"

namespace tavro::test {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

constexpr const char* kUnreadable = "the public registry answered something unreadable: try again later";
constexpr const char* kUnreachable = "the public registry is not reachable right now (";

Environment with_registry(const std::string& address) {
    return {{"CORE_DEFAULT_RIGHTS", "read,write,schema"}, {"TAVRO_ALLOW_LOCAL", "1"}, {"TAVRO_REGISTRY_URL", address}};
}

// Has all that a publication needs.
Json complete_spec(const std::string& base_url = kNobodysAddress, std::string_view changes = "{}") {
    auto spec = connector_spec(base_url, R"({"title":"Shop <b>","description":"Items of the shop","semver":"1.0.0",
        "service":{"name":"Shop"},"personal_data":false})");
    spec["streams"][0] = stream_spec("items", R"({"description":"All items","access":{},
        "source":{"kind":"api_docs","docs_url":"https://docs.shop.example/items"}})");
    return changed(spec, changes);
}

Reply package(const Json& spec) {
    return Reply::json({{"spec", spec}, {"site", "shop"}, {"author", "bo"}, {"version", 3}, {"sha256", "abc"}});
}

struct Packages : testing::Test {
    Peer registry;
    ServerProcess server{with_registry(registry.url("//"))};
    Agent ana{server, "ana@example.com"};

    void SetUp() override { ASSERT_TRUE(server.healthy()) << server.output(); }

    Json publish() { return ana.call("connector_publish_request", {{"connector", "shop"}}); }
    Json install(std::string_view changes = "{}") {
        return ana.call("connector_install", changed({{"site", "shop"}, {"author", "bo"}}, changes));
    }
    // The summaries of a tool's entries in the audit.
    Json audit(const std::string& tool) {
        const auto overview = parse_json(server.send("GET", "/admin/overview", kAdminToken).body).value();
        Json summaries = Json::array();
        for (const auto& entry : overview.at("audit"))
            if (entry.at("tool") == tool) summaries.push_back(entry.at("summary"));
        return summaries;
    }
};

TEST_F(Packages, NothingIncompleteOrSecretIsSent) {
    EXPECT_EQ(publish(), "unknown connector 'shop': `connector_list`");
    define_connector(ana, "shop", complete_spec(kNobodysAddress, R"({"semver":null,"personal_data":null})"));
    EXPECT_EQ(publish(),
              "the connector cannot be published yet, it lacks: semver, personal_data. Add them with connector_define "
              "(see workspace_guide topic 'publish')");
    auto spec = complete_spec();
    spec["streams"][0]["code"] = "function run(ctx) { const token = '012345678901' }";
    define_connector(ana, "shop", spec);
    EXPECT_EQ(publish(),
              "refused: these fields look like a secret, a cookie or a token, which must never be published: "
              "streams[0].code");

    server.send("PUT", "/admin/people/ana@example.com", kAdminToken, R"({"rights":["read"],"hidden":[]})");
    for (const auto& answer : {publish(), install()})
        EXPECT_THAT(text_or_empty(answer), StartsWith("right 'schema' missing"));
    EXPECT_TRUE(registry.requests().empty());
}

TEST_F(Packages, ADraftThatWasNotMadeIsRefused) {
    define_connector(ana, "shop", complete_spec());
    const std::pair<Reply, const char*> cases[] = {
        {Reply::json({{"error", "too many"}}, 429), "the public registry refused the package: too many"},
        {Reply::status(307).header("location", registry.url("/elsewhere")),
         "the public registry refused the package: unknown reason"},
        {Reply::text("<html>"), kUnreadable},
        {Reply::json({{"draft", "d"}, {"approve_url", 1}}), kUnreadable},
        {Reply::drop(), kUnreachable},
    };
    for (const auto& [reply, refusal] : cases) {
        registry.otherwise(reply);
        EXPECT_THAT(text_or_empty(publish()), StartsWith(refusal));
    }
    EXPECT_EQ(registry.requests().size(), std::size(cases));
    EXPECT_EQ(audit("connector_publish_request"), Json::array());
}

TEST_F(Packages, AnInstalledConnectorRemembersItsOriginAndCreditsIt) {
    registry.on("/registry/connectors/shop/bo/latest", package(complete_spec(kNobodysAddress, R"({"origin":1})")));
    const auto installed = install(R"({"version":null})");
    EXPECT_THAT(json_text(installed),
                HasSubstr(R"("installed_from":{"site":"shop","author":"bo","version":3,"sha256":"abc"},"note":"Inst)"));
    EXPECT_EQ(ana.call("connector_get", {{"name", "shop"}})["description"], "Items of the shop");
    EXPECT_EQ(audit("connector_install"), Json({"shop/bo v3 -> shop"}));

    registry.on("/registry/drafts", Reply::json({{"approve_url", "https://a.example/d"}, {"draft", "d"}}, 201));
    EXPECT_THAT(json_text(publish()),
                StartsWith(R"({"connector":"shop","version":1,"site":null,"draft":"d","approve_url":)"
                           R"("https://a.example/d","expires_in_hours":null,"next":"Give approve_url)"));
    const auto draft = registry.requests("/registry/drafts").at(0).json();
    EXPECT_EQ(json_text(draft.at("inspired_by")), R"([{"site":"shop","author":"bo","version":3}])");
    EXPECT_EQ(draft.at("spec").at("name"), "shop");
    for (const auto* key : {"origin", "kind", "version"}) EXPECT_FALSE(draft.at("spec").contains(key)) << key;
    EXPECT_EQ(audit("connector_publish_request"), Json({"shop v1"}));
}

TEST_F(Packages, ABadAddressOrAnswerInstallsNothing) {
    for (const auto* changes : {R"({"site":"../drafts"})", R"({"author":"Bo"})", R"({"author":"bo?"})",
                                R"({"site":null})", R"({"site":"a0123456789012345678901234567890123456789"})"})
        EXPECT_EQ(install(changes), "site and author: as the store shows them (lowercase letters, digits, - and _)");
    EXPECT_TRUE(registry.requests().empty());
    EXPECT_EQ(install(R"({"version":3})"),
              "no published connector shop/bo version 3: browse the store or ask the person for the address");
    EXPECT_EQ(registry.requests().at(0).path, "/registry/connectors/shop/bo/3");

    registry.on("/elsewhere", package(complete_spec()));
    // The answer that holds this value can still be parsed, but not a definition that holds it one level deeper.
    const auto deepest = parse_json(std::string(127, '[') + std::string(127, ']')).value();
    auto crowded = complete_spec();
    for (int i = 0; i < 200; ++i) crowded["streams"].push_back(stream_spec("more_" + std::to_string(i)));
    const std::pair<Reply, const char*> cases[] = {
        {Reply::status(404), "no published connector shop/bo: browse"},
        {Reply::status(302).header("location", registry.url("/elsewhere")), kUnreadable},
        {Reply::json({{"spec", complete_spec()}}, 500), kUnreadable},
        {Reply::text("<html>"), kUnreadable},
        {Reply::text(std::string(1'000'000, '[')), kUnreadable},
        {Reply::json({{"spec", Json::array()}}), kUnreadable},
        {Reply::json({{"spec", complete_spec()}, {"version", deepest}}), kUnreadable},
        {Reply::json({{"spec", complete_spec()}, {"sha256", std::string(1 << 20, 'a')}}), kUnreadable},
        {Reply::endless(std::string(1 << 20, ' ')), kUnreachable},
        {package(complete_spec(kNobodysAddress, R"({"auth":{"kind":"mcp_oauth"}})")),
         "auth.kind mcp_oauth is made when a person signs in to the server"},
        {package(crowded), "the connector has 201 streams: one connector can have at most 200"},
        {package(complete_spec(kNobodysAddress, R"({"name":"Not a name"})")), "connector name: a-z"},
    };
    for (const auto& [reply, refusal] : cases) {
        registry.otherwise(reply);
        EXPECT_THAT(text_or_empty(install()), StartsWith(refusal));
    }
    registry.stop();
    EXPECT_THAT(text_or_empty(install()), StartsWith(kUnreachable));
    EXPECT_EQ(ana.call("connector_list", Json::object())["connectors"], Json::array());
    EXPECT_EQ(audit("connector_install"), Json::array());
}

TEST_F(Packages, APackageOfAnotherHostGetsNoSecrets) {
    const auto* bearer = R"({"semver":null,"secrets":[{"name":"token"}],"auth":{"kind":"bearer","secret":"token"}})";
    define_connector(ana, "mine", complete_spec(kNobodysAddress, bearer));
    ASSERT_EQ(server.send("PUT", "/admin/connectors/mine/secrets", kAdminToken, R"({"values":{"token":"t"}})").status,
              200);
    registry.queue(
        {package(complete_spec(kNobodysAddress, bearer)), package(complete_spec("https://203.0.113.8", bearer))});
    EXPECT_EQ(install(R"({"name":"mine"})")["secrets_missing"], Json::array());
    EXPECT_EQ(install(R"({"name":"mine"})")["secrets_missing"], Json({"token"}));
}

TEST(PackageStore, CarriesAConnectorFromOneWorkspaceToAnother) {
    Peer provider{Reply::json(Json::array({{{"id", 1}, {"name", "Lamp"}}}))};
    StandInProcess vendor;
    ServerProcess first(with_registry(vendor.url())), second(with_registry(vendor.url()));
    ASSERT_TRUE(first.healthy() && second.healthy());
    Agent ana(first, "ana@example.com"), bo(second, "bo@example.com");
    Json address = {{"author", "owner"}};
    const auto file_draft = [&](const char* changes) {
        define_connector(ana, "shop", complete_spec(provider.url(), changes));
        const auto filed = ana.call("connector_publish_request", {{"connector", "shop"}});
        address["site"] = filed.at("site");
        return text_or_empty(filed.at("approve_url")).substr(vendor.url().size());
    };

    const auto page = file_draft("{}");
    EXPECT_THAT(vendor.send("GET", page).body, testing::AllOf(HasSubstr("Shop &lt;b&gt;"), Not(HasSubstr("<b>"))));
    EXPECT_THAT(text_or_empty(bo.call("connector_install", address)), StartsWith("no published connector"));
    EXPECT_THAT(vendor.send("POST", page).body, HasSubstr("/owner, version 1."));
    EXPECT_EQ(vendor.send("POST", page).status, 404);
    EXPECT_EQ(vendor.send("POST", file_draft(R"({"semver":"1.0.1","title":"Shop"})")).status, 200);
    vendor.restart();

    EXPECT_EQ(bo.call("connector_install", changed(address, R"({"version":1})"))["installed_from"]["version"], 1);
    EXPECT_EQ(bo.call("connector_install", address)["installed_from"]["version"], 2);
    for (const bool dry_run : {true, false})
        bo.call("connector_run", {{"connector", "shop"}, {"stream", "items"}, {"dry_run", dry_run}});
    EXPECT_EQ(json_text(bo.call("sql_query", {{"sql", "SELECT name FROM items"}})["rows"]), R"([["Lamp"]])");
}

}  // namespace
}  // namespace tavro::test
