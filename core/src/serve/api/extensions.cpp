#include "api/handlers.h"

namespace tavro::api {

namespace {

// Gives a download the time to show its first progress, or its end after a cancel.
constexpr std::chrono::milliseconds kPauseBeforeAnswer{400};

}  // namespace

Answer extension_list(ServerCall& call) { return call.state.installer.status(call.state.registry.default_store()); }

Answer extension_action(AdministratorCall& call) {
    Installer& installer = call.state.installer;
    Store& store = call.state.registry.default_store();
    const auto &id = call.path[0], &action = call.path[1];
    if (action == "install") {
        installer.install(store, id);
    } else if (action == "cancel") {
        installer.cancel(id);
    } else if (action == "remove") {
        installer.remove(store, id, call.store);
    } else {
        throw Error("action: install | cancel | remove");
    }
    // A server that stops answers at once.
    static_cast<void>(sleep_for(call.server.stop.token(), kPauseBeforeAnswer));
    return extension_list(call);
}

}  // namespace tavro::api
