/*
 * Connects browser companions to the hub and answers the window's actions about them. hub_connect
 * settles who the companion belongs to and which workspace receives its data, then hands the
 * socket to the hub. companion_action works for the local owner throughout.
 */
#include "api/handlers.h"

#include "base/text.h"
#include "base/vendor.h"
#include "hub/companion_folder.h"
#include "net/answers.h"
#include "sign_in/sessions.h"

namespace tavro::api {

namespace {

Json prepare_companion(const SharedServices& server, const std::string& owner) {
    const auto folder = companion_extension_install(server.settings.companion);
    const Json status = server.hub.hub_status(owner);
    // The folder is null when the install gives none.
    return {{"folder", folder ? Json(folder->string()) : Json()},
            {"connected", status.at("connected")},
            {"hub", status},
            {"extension_id", vendor::kExtensionId}};
}

// A companion on the person's own machine names none, and follows the window.
std::function<std::string()> receiving_workspace(ServerCall& call) {
    const bool is_named = !call.header("x-tavro-workspace").empty() || !call.header("x-tavro-local-workspace").empty();
    // Evaluated anew at each call, so the target changes with the window. The registry is held by
    // reference and must outlive the socket.
    if (!is_named && call.server.settings.local)
        return [&registry = call.state.registry] { return registry.shown_workspace(); };
    // A named workspace is resolved once, and the copy stays valid after the request has ended.
    return [name = request_workspace(call.state, call.request)] { return name; };
}

}  // namespace

Answer hub_connect(ServerCall& call) {
    auto person = lower(call.header("x-tavro-person"));
    // Only a local server can assume its owner; elsewhere a missing person is a bad request.
    if (person.empty() && !call.server.settings.local) return net::status_only(400);
    if (person.empty()) person = kLocalOwner;
    return net::accept_websocket(call.request, call.server.hub.companion_socket(person, receiving_workspace(call)));
}

Answer companion_action(AdministratorCall& call) {
    const auto action = call.body.text("action"), connector = call.body.text("connector");
    const std::string owner(kLocalOwner);
    auto& live = call.server.providers.connectors;
    if (action == "prepare") return prepare_companion(call.server, owner);
    if (action == "status") return call.server.hub.hub_status(owner);
    if (action == "lane") return connector_lane(live, call.store, connector, call.body.text("lane"));
    if (action == "forget") return session_forget(live, call.store, owner, connector);
    // An unknown or empty action ends here, and the text lists the valid ones.
    throw Error("action: prepare | status | lane | forget");
}

}  // namespace tavro::api
