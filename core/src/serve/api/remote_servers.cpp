#include "api/remote_servers.h"

#include "base/text.h"
#include "net/answers.h"
#include "provider/mcp_tools.h"
#include "remote_mcp/server_connector.h"
#include "remote_mcp/sign_in.h"
#include "remote_mcp/tokens.h"
#include "runs/bring_in.h"

namespace tavro::api {

namespace {

Store& default_store(ServerCall& call) { return call.state.registry.default_store(); }

SignInServices sign_in_services(ServerCall& call) {
    auto& server = call.state;
    return {server.settings.mcp_sign_in, server.http,        server.providers.connectors, server.mcp_notes,
            default_store(call),         server.stop.token()};
}

std::string probed_kind(RouteCall& call, bool force) {
    auto kind = call.server.mcp_directory.kind_of(call.body.text("url"), force);
    call.server.telemetry.app_action("probe_result", kind);
    return kind;
}

// Reports the operation as a usage event, with the outcome "ok" or "error".
Json tracked(RouteCall& call, std::string_view action, const std::function<Json()>& operation) {
    try {
        Json answer = operation();
        call.server.telemetry.app_action(action, "ok");
        return answer;
    } catch (const Error&) {
        call.server.telemetry.app_action(action, "error");
        throw;
    }
}

net::Response sign_in_refusal(const Error& error, bool needs_setup) {
    return net::json_answer({{"error", error.what()}, {"needs_setup", needs_setup}}, 400);
}

}  // namespace

Answer mcp_catalog(RouteCall& call) {
    return call.server.mcp_directory.search(call.query("q"), net::query_value(call.request.query, "cursor"));
}

Answer mcp_probe(RouteCall& call) { return Json{{"kind", probed_kind(call, false)}}; }

Answer local_mcp_probe(ServerCall& call) {
    const auto address = call.body.text("url");
    const auto kind = probed_kind(call, call.body.flag("force"));
    const auto& notes = call.state.mcp_notes;
    const auto last = notes.last_sign_in_outcome(address);
    return Json{{"kind", kind},
                {"signed_in", mcp_signed_in(call.server.providers.connectors.tokens, default_store(call), address)},
                {"last", last ? Json(*last) : Json()},
                {"why", notes.last_server_failure(address)}};
}

Answer mcp_review(WorkspaceCall& call) {
    return tracked(call, "mcp_review_tools", [&] {
        return mcp_drift_review(call.server.providers, call.caller, call.body.text("url"), call.server.stop.token());
    });
}

Answer mcp_disconnect(WorkspaceCall& call) {
    const auto& server = call.server;
    return disconnect_mcp_server(server.http, server.providers.connectors, call.caller, call.body.text("url"),
                                 server.stop.token());
}

Answer mcp_connections(WorkspaceCall& call) { return mcp_connectors_overview(call.caller); }

Answer mcp_sign_in_start(ServerCall& call) {
    auto& link = call.state.link;
    try {
        return tracked(call, "mcp_oauth_start", [&] {
            return start_mcp_sign_in(sign_in_services(call), link ? &*link : nullptr, call.body.text("url"));
        });
    } catch (const NeedsSetup& refusal) {
        call.server.telemetry.app_action("mcp_oauth", "needs_setup");
        return sign_in_refusal(refusal, true);
    } catch (const Error& refusal) {
        return sign_in_refusal(refusal, false);
    }
}

Answer mcp_sign_in_callback(ServerCall& call) {
    if (!call.server.settings.local) return net::status_only(404);
    auto end = finish_mcp_sign_in(sign_in_services(call), net::form_decode(call.request.query));
    call.server.telemetry.app_action("mcp_oauth", end.outcome);
    return std::move(end.page);
}

Answer mcp_action(ServerCall& call) {
    auto& server = call.state;
    Store& store = default_store(call);
    const McpServerAccess remote{std::string(trim(call.body.text("url"))), call.body.text("token")};
    if (call.path[0] == "tools") return mcp_connector_refresh(server.providers, store, remote, server.stop.token());
    if (call.path[0] == "keep") {
        return Json{{"connector", keep_mcp_server(server.providers.connectors, store, remote.address, remote.token,
                                                  server.stop.token())}};
    }
    if (call.path[0] != "bring_in") throw Error("action: tools | bring_in");
    const Json answer =
        mcp_bring_in_tool(server.run_services(), store, remote, call.body.text("tool"), server.stop.token());
    server.indexers.nudge(store);
    return answer;
}

}  // namespace tavro::api
