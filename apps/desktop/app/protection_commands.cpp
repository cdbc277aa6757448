// Locking and unlocking, and turning the key's protection on and off.

#include "app/app.h"
#include "app/command.h"
#include "app/launch.h"
#include "app/status.h"
#include "base/files.h"
#include "base/json.h"

namespace tavro::desktop {

namespace {

Json unlock_touch_id(App& app, JsonView) {
    const auto asked = app.engine.next_stop();
    const auto unlocked = app.protection.unlock_touch(asked);
    if (const auto* failure = std::get_if<TouchFailure>(&unlocked))
        return *failure == TouchFailure::Cancelled ? "cancel" : "fallback";
    start_engine(app, std::get<std::string>(unlocked), asked);
    app.events.flush_pending_events();
    return "ok";
}

Json unlock_recovery(App& app, JsonView arguments) {
    const auto new_recovery = app.protection.unlock_recovery(arguments.text("text"), app.engine.next_stop());
    app.events.flush_pending_events();
    return {{"new_recovery", or_null(new_recovery)}};
}

Json lock_now(App& app, JsonView) {
    lock_and_stop(app);
    return nullptr;
}

Json protect_enable(App& app, JsonView) {
    const auto recovery_key = app.protection.enable(app.engine.next_stop());
    // The file may name the account of an earlier protection, so it is written anew.
    remove_if_present(app.paths.identity_file());
    refresh_status(app);
    return recovery_key;
}

Json protect_confirm(App& app, JsonView) {
    app.protection.confirm_saved();
    return nullptr;
}

Json protect_abort(App& app, JsonView) {
    app.protection.abort_enable();
    if (!app.protection.status().is_protected) remove_if_present(app.paths.identity_file());
    return nullptr;
}

Json protect_disable(App& app, JsonView) {
    app.protection.disable(app.engine.next_stop());
    remove_if_present(app.paths.identity_file());
    return nullptr;
}

}  // namespace

Commands protection_commands() {
    return {
        {"unlock_touch_id", {}, unlock_touch_id},
        {"unlock_recovery", {{"text", Parameter::text}}, unlock_recovery},
        {"lock_now", {}, lock_now},
        {"protect_enable", {}, protect_enable},
        {"protect_confirm", {}, protect_confirm},
        {"protect_abort", {}, protect_abort},
        {"protect_disable", {}, protect_disable},
    };
}

}  // namespace tavro::desktop
