#include "app/account.h"

#include <fmt/format.h>

#include "app/app.h"
#include "app/command.h"
#include "app/status.h"
#include "base/error.h"
#include "base/files.h"

namespace tavro::desktop {

namespace {

void sign_out_without_server(App& app) {
    std::error_code error;
    std::filesystem::remove(std::filesystem::path(Settings::load(app.paths).data_dir) / "gateway-core.json", error);
    if (error) throw Error(fmt::format("Could not sign out: {}", error.message()));
    app.account_status.set({{"signed_in", false}, {"email", ""}, {"relay", "stopped"}});
    remove_if_present(app.paths.identity_file());
}

Json account_login(App& app, JsonView) {
    app.engine.account("login");
    refresh_account(app);
    return nullptr;
}

Json account_logout(App& app, JsonView) {
    sign_out(app);
    return nullptr;
}

}  // namespace

void sign_out(App& app) {
    // A server that is too busy for a health check still serves the relay, so only the server can end that.
    if (app.engine.has_child()) {
        app.engine.account("logout");
        refresh_account(app);
        app.track("account_logout_ok", "ok");
    } else {
        sign_out_without_server(app);
        app.track("account_logout_locked", "ok");
    }
}

Commands account_commands() {
    return {
        {"account_login", {}, account_login},
        {"account_logout", {}, account_logout},
    };
}

}  // namespace tavro::desktop
