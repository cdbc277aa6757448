#pragma once

#include "api/handlers.h"
#include "support/remote_peer.h"
#include "support/run_space.h"

namespace tavro::test {

// A local server's state beside a remote MCP server, with the window's routes called in place.
struct RemoteSpace : RunSpace {
    // The name for every server on 127.0.0.1, whatever its port.
    static constexpr const char* kConnector = "mcp_s127_0_0_1";

    RemotePeer remote;

    RemoteSpace() {
        settings.local = true;
        settings.mcp_sign_in = {.redirect = "https://back.example/oauth/mcp/callback", .announced = false};
    }

    template <class Call>
    net::Response respond(Answer (*handler)(Call&), const Json& body, const std::string& query = "",
                          const std::string& action = "") {
        const net::Request request{.query = query};
        const std::vector<std::string> path = {action};
        const SharedServices services(state);
        const auto owner = Caller::administrator(store);
        const RouteCall plain{services, request, path, body};
        if constexpr (std::is_same_v<Call, WorkspaceCall>) {
            WorkspaceCall call{plain, owner, true};
            return handler(call).response;
        } else if constexpr (std::is_same_v<Call, AdministratorCall>) {
            AdministratorCall call{{plain, state}, store};
            return handler(call).response;
        } else {
            ServerCall call{plain, state};
            return handler(call).response;
        }
    }

    // The route's answer for the remote server, unless the changes name another `url`; its refusal as a text.
    template <class Call>
    Json route(Answer (*handler)(Call&), const Json& changes = Json::object(), const std::string& action = "") {
        Json body = {{"url", remote.address()}};
        body.update(changes);
        try {
            const auto response = respond(handler, body, "", action);
            return response.status == 200 ? json(response.body) : json(response.body).at("error");
        } catch (const Error& error) {
            return error.what();
        }
    }
    Json tools(const Json& changes = Json::object()) { return route(api::mcp_action, changes, "tools"); }
    Json bring_in(Json changes = Json::object()) {
        if (!changes.contains("tool")) changes["tool"] = "list_items";
        return route(api::mcp_action, changes, "bring_in");
    }

    net::Response callback(const std::string& query) { return respond(api::mcp_sign_in_callback, nullptr, query); }
    // Gives the query of the browser's return.
    std::string start_sign_in(RemotePeer& at, const std::string& address) {
        return at.approve(route(api::mcp_sign_in_start, {{"url", address}}).at("authorization_url"));
    }
    std::string start_sign_in() { return start_sign_in(remote, remote.address()); }
    void sign_in() {
        remote.require_sign_in();
        ASSERT_THAT(callback(start_sign_in()).body, testing::HasSubstr("You're connected"));
    }

    Json window_entry() { return route(api::mcp_connections).at("connections").at(0); }
    ConnectorSecrets secrets() { return connection_secrets(*store_reader(store), kConnector, "default"); }
    // As a restart of the server does.
    void drop_access_token() { state.providers.connectors.tokens.forget({"default", kConnector, "default"}); }
    Json run_items() {
        return call("connector_run", {{"connector", kConnector}, {"stream", "list_items"}, {"dry_run", false}});
    }
};

}  // namespace tavro::test
