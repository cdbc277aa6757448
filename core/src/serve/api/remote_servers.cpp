/*
 * Adapts the routes for remote MCP servers to the directory, the probe, the sign-in and the tools.
 * A sign-in spans two requests: the start runs for a known workspace, and the callback finds that
 * workspace again by its pending sign-in. Each handler passes its slow operations the server's
 * stop token, so that a shutdown can reach them. Two of the handlers for the window look into the
 * default workspace as well as the call's own.
 */
#include "api/handlers.h"

#include "base/text.h"
#include "net/answers.h"
#include "provider/mcp_tools.h"
#include "remote_mcp/pending_sign_ins.h"
#include "remote_mcp/probe.h"
#include "remote_mcp/server_connector.h"
#include "remote_mcp/sign_in.h"
#include "remote_mcp/tokens.h"
#include "runs/bring_in.h"

namespace tavro::api {

namespace {

SignInServices sign_in_services(ServerState& server, Store& store) {
    return {server.settings.mcp_sign_in, server.http, server.providers.connectors, server.mcp_notes, store,
            server.stop.token()};
}

Answer disconnect(const SharedServices& server, const Caller& caller, const std::string& address) {
    return disconnect_mcp_server(server.http, server.providers.connectors, caller, address, server.stop.token());
}

// Reports the operation as a usage event, with the outcome "ok" or "error".
Json tracked(RouteCall& call, std::string_view action, const std::function<Json()>& operation) {
    // An exception other than `Error` passes through without an event. Rethrowing keeps the
    // exception's own type, by which `mcp_sign_in_start` tells `NeedsSetup` from other errors.
    try {
        Json answer = operation();
        call.server.telemetry.app_action(action, "ok");
        return answer;
    } catch (const Error&) {
        call.server.telemetry.app_action(action, "error");
        throw;
    }
}

// The browser comes back without a workspace's name. A sign-in that nobody has started is refused in any of them.
Store& workspace_of_sign_in(ServerState& server, const net::FormFields& query) {
    // The first workspace with a matching pending sign-in wins. Without a match the default one
    // stands in, so `finish_mcp_sign_in` still has a store to work with.
    for (Store* store : server.registry.list())
        if (is_mcp_sign_in_pending(*store, query)) return *store;
    return server.registry.default_store();
}

net::Response sign_in_refusal(const Error& error, bool needs_setup) {
    return net::json_answer({{"error", error.what()}, {"needs_setup", needs_setup}}, 400);
}

}  // namespace

Answer mcp_catalog(RouteCall& call) {
    // A missing `q` becomes the empty text, while `cursor` stays optional, so a search without a
    // cursor can be told from one with an empty cursor.
    return call.server.mcp_directory.search(call.query("q"), net::query_value(call.request.query, "cursor"));
}

Answer mcp_probe(RouteCall& call) {
    const auto kind = call.server.mcp_directory.kind_of(call.body.text("url"));
    call.server.telemetry.app_action("probe_result", kind);
    return Json{{"kind", kind}};
}

Answer local_mcp_probe(AdministratorCall& call) {
    const auto address = call.body.text("url");
    auto& notes = call.state.mcp_notes;
    const AuthClient client(call.server.http, call.server.stop.token());
    const auto kind = probe_mcp_server(client, notes, call.store, address, call.body.flag("force")).kind;
    call.server.telemetry.app_action("probe_result", kind);
    // The notes are read after the probe that was given them, so that whatever it noted can show
    // in the answer. An empty outcome is answered as null.
    const auto last = notes.last_sign_in_outcome(call.store.workspace(), address);
    return Json{{"kind", kind},
                {"signed_in", mcp_signed_in(call.server.providers.connectors.tokens, call.store, address)},
                {"last", last.empty() ? Json() : Json(last)},
                {"why", notes.last_server_failure(address)}};
}

Answer mcp_review(WorkspaceCall& call) {
    return tracked(call, "mcp_review_tools", [&] {
        // A body with `answer` replies to a question and its `url` is not read; without it the
        // server at `url` is reviewed.
        if (call.body.has("answer")) return mcp_answer_question(call.caller, call.body["answer"]);
        return mcp_drift_review(call.server.providers, call.caller, call.body.text("url"), call.server.stop.token());
    });
}

Answer mcp_disconnect(WorkspaceCall& call) { return disconnect(call.server, call.caller, call.body.text("url")); }

Answer mcp_connections(WorkspaceCall& call) { return mcp_connectors_overview(call.caller); }

Answer local_mcp_disconnect(AdministratorCall& call) {
    const auto address = call.body.text("url");
    Store& before = call.state.registry.default_store();
    // The default workspace is chosen only when it alone uses the address. An address in use in
    // both, or in neither, goes to the call's own workspace.
    const bool only_before = !is_mcp_server_in_use(call.store, address) && is_mcp_server_in_use(before, address);
    return disconnect(call.server, Caller::administrator(only_before ? before : call.store), address);
}

Answer local_mcp_connections(AdministratorCall& call) {
    Json answer = mcp_connectors_overview(Caller::administrator(call.store));
    Store& before = call.state.registry.default_store();
    // With one and the same store the filter below would skip each entry, so the second overview
    // is spared.
    if (&before == &call.store) return answer;
    Json older = mcp_connectors_overview(Caller::administrator(before));
    for (auto& entry : older["connections"]) {
        const auto address = text_or_empty(entry["url"]);
        // The same test by which `local_mcp_disconnect` turns to the default workspace, so an
        // entry marked "elsewhere" is disconnected where it was found.
        if (!is_mcp_server_in_use(before, address) || is_mcp_server_in_use(call.store, address)) continue;
        entry["state"] = "elsewhere";
        answer["connections"].push_back(std::move(entry));
    }
    return answer;
}

Answer mcp_sign_in_start(AdministratorCall& call) {
    auto& link = call.state.link;
    try {
        return tracked(call, "mcp_oauth_start", [&] {
            return start_mcp_sign_in(sign_in_services(call.state, call.store), link ? &*link : nullptr,
                                     call.body.text("url"));
        });
    } catch (const NeedsSetup& refusal) {
        // `tracked` has by now reported "mcp_oauth_start" as an error; this adds the reason as a
        // second event. The handler must stand before the one for `Error`, which would take this
        // exception too.
        call.server.telemetry.app_action("mcp_oauth", "needs_setup");
        return sign_in_refusal(refusal, true);
    } catch (const Error& refusal) {
        return sign_in_refusal(refusal, false);
    }
}

Answer mcp_sign_in_callback(ServerCall& call) {
    // The callback exists only on a local server; elsewhere it answers 404 before the query is
    // looked at.
    if (!call.server.settings.local) return net::status_only(404);
    const auto query = net::form_decode(call.request.query);
    auto& link = call.state.link;
    auto end = finish_mcp_sign_in(sign_in_services(call.state, workspace_of_sign_in(call.state, query)),
                                  link ? &*link : nullptr, query);
    // An empty outcome means that there is nothing to report, and the page is answered all the
    // same.
    if (!end.outcome.empty()) call.server.telemetry.app_action("mcp_oauth", end.outcome);
    return std::move(end.page);
}

Answer mcp_action(AdministratorCall& call) {
    auto& server = call.state;
    Store& store = call.store;
    const McpServerAccess remote{std::string(trim(call.body.text("url"))), call.body.text("token")};
    // The first path segment picks the action, and each branch returns, so what follows the last
    // check is "bring_in" alone. "cancel" answers true whether or not a sign-in was pending.
    if (call.path[0] == "tools") return mcp_connector_refresh(server.providers, store, remote, server.stop.token());
    if (call.path[0] == "cancel") {
        cancel_mcp_sign_ins(store, remote.address);
        return Json{{"cancelled", true}};
    }
    if (call.path[0] == "keep") {
        return Json{{"connector", keep_mcp_server(server.providers.connectors, store, remote.address, remote.token,
                                                  server.stop.token())}};
    }
    if (call.path[0] != "bring_in") throw Error("action: tools | bring_in");
    const Json answer =
        mcp_bring_in_tool(server.run_services(), store, remote, call.body.text("tool"), server.stop.token());
    // Reached only when the tool was brought in without an exception, so a failure does not nudge
    // the indexers.
    server.indexers.nudge(store);
    return answer;
}

}  // namespace tavro::api
