#pragma once

#include <gmock/gmock.h>

#include "support/connector_spec.h"
#include "support/peer.h"

namespace tavro::test {

inline constexpr const char* kBearerAuth = R"({"secrets":[{"name":"token"}],"auth":{"kind":"bearer","secret":"token"},
    "auth_check":{"path":"/me","account_path":"user.email"}})";

// The real program beside a scripted provider, with an agent who may define connectors and an administrator. The
// connector of the helpers is "crm".
struct ProviderServer : testing::Test {
    Peer provider{Reply::json(Json::object())};
    ServerProcess server{{{"CORE_LOCAL", "1"},
                          {"CORE_DEFAULT_RIGHTS", "read,write,schema,destructive"},
                          {"TAVRO_ALLOW_LOCAL", "1"},
                          {"TAVRO_NET_BASE_MS", "1"},
                          {"TAVRO_NET_ATTEMPTS", "3"},
                          {"TAVRO_LOG", "debug"}}};
    Agent agent{server, "ana@example.com"};

    void SetUp() override { ASSERT_TRUE(server.healthy()) << server.output(); }

    static Json json(std::string_view text) { return parse_json(text).value(); }

    Json define(std::string_view changes, std::string_view path = "") {
        return define_connector(agent, "crm", connector_spec(provider.url(path), changes));
    }

    // The answer of a route; its refusal as a text.
    Json admin(const std::string& method, const std::string& path, const Json& body = nullptr) {
        const auto answer = server.send(method, path, kAdminToken, body.is_null() ? "" : json_text(body));
        return answer.status == 200 ? json(answer.body) : json(answer.body).at("error");
    }
    Json set_secrets(const Json& values, const std::string& connection = "default") {
        return admin("PUT", "/admin/connectors/crm/secrets", {{"connection", connection}, {"values", values}});
    }
    Json act(std::string_view body) {
        return admin("POST", "/admin/connections", changed({{"connector", "crm"}}, body));
    }

    Json tool(const std::string& name, std::string_view arguments = "{}") {
        return agent.call(name, changed({{"connector", "crm"}}, arguments));
    }
    // A call of /items, unless the arguments say otherwise.
    Json call(std::string_view arguments = "{}") {
        return agent.call("connector_call", changed({{"connector", "crm"}, {"path", "/items"}}, arguments));
    }
    Json connections() { return tool("connection_list")["connectors"][0]["connections"]; }
};

}  // namespace tavro::test
