#include <fmt/format.h>

#include "app/app.h"
#include "app/command.h"
#include "app/launch.h"
#include "app/status.h"
#include "base/error.h"

namespace tavro::desktop {

namespace {

void sign_out_without_server(App& app) {
    std::error_code error;
    std::filesystem::remove(std::filesystem::path(Settings::load(app.paths).data_dir) / "gateway-core.json", error);
    if (error) throw Error(fmt::format("Could not sign out: {}", error.message()));
    app.account_status.set({{"signed_in", false}, {"email", ""}, {"relay", "stopped"}});
}

// Only a running server can sign anybody in. Until it has started, the window does not know that somebody already is.
Json account_login(App& app, JsonView) {
    const bool signed_in = start_stopped_engine(app) && member(app.engine.account("status"), "signed_in") == true;
    if (!signed_in) app.engine.account("login");
    refresh_account(app);
    return nullptr;
}

Json account_logout(App& app, JsonView) {
    sign_out(app);
    return nullptr;
}

}  // namespace

void sign_out(App& app) {
    if (app.engine.while_stopped([&] { sign_out_without_server(app); }))
        return app.track("account_logout_locked", "ok");
    // A server that is too busy for a health check still serves the relay, so only the server can end that.
    app.engine.account("logout");
    refresh_account(app);
    app.track("account_logout_ok", "ok");
}

Commands account_commands() {
    return {
        {"account_login", {}, account_login},
        {"account_logout", {}, account_logout},
    };
}

}  // namespace tavro::desktop
