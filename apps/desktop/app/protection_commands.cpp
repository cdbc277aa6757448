// Locking and unlocking, and turning the key's protection on and off.

#include "app/app.h"
#include "app/command.h"
#include "app/launch.h"
#include "app/status.h"
#include "base/error.h"
#include "base/files.h"
#include "base/json.h"
#include "core/attempt.h"

namespace tavro::desktop {

namespace {

constexpr const char* kServiceAway =
    "The Tavro service is not reachable, and your data opens only with it. Check your connection, then try again.";

// The file tells the lock screen whose share opens the key. That is whoever was signed in when protection went on,
// whoever signs in later.
void record_identity(App& app, JsonView account) {
    const Json identity = {{"workspace", Settings::load(app.paths).workspace},
                           {"email", account.text("email")},
                           {"service", account.text("service")}};
    // One of an earlier protection may name another account.
    remove_if_present(app.paths.identity_file());
    // A failed write is ignored: protection is already on, and the caller must still receive the
    // recovery key. As the old file is gone by then, no wrong account is left behind.
    succeeds([&] { write_file(app.paths.identity_file(), json_text(identity)); });
}

// Tries the copy of the key first and asks for Touch ID when there is none. The page gets "ok",
// "cancel" or "fallback", the last for a failure other than a cancelled or unreachable one; an
// unreachable service is an error with a text of its own.
Json unlock_touch_id(App& app, JsonView) {
    // Taken before anything else, so that one token covers the unlock and the start, and a lock in
    // the meantime stops both.
    const auto asked = app.engine.next_stop();
    if (open_copy(app, asked)) return "ok";
    const auto unlocked = app.protection.unlock_touch(asked);
    if (const auto* failure = std::get_if<TouchFailure>(&unlocked)) {
        if (*failure == TouchFailure::Unreachable) throw Error(kServiceAway);
        return *failure == TouchFailure::Cancelled ? "cancel" : "fallback";
    }
    // If the start throws, the pending events are not flushed and the page gets the error instead
    // of "ok".
    start_engine(app, std::get<std::string>(unlocked), asked);
    app.flush_pending_events();
    return "ok";
}

Json unlock_recovery(App& app, JsonView arguments) {
    // The answer may carry a new recovery key, which the page must then show; null means that
    // there is none.
    const auto new_recovery = app.protection.unlock_recovery(arguments.text("text"), app.engine.next_stop());
    app.flush_pending_events();
    return {{"new_recovery", or_null(new_recovery)}};
}

Json lock_now(App& app, JsonView) {
    lock_and_stop(app);
    return nullptr;
}

Json protect_enable(App& app, JsonView) {
    refresh_account(app);
    // Read before protection goes on, because the identity file must name the account of that
    // moment. If the refresh got no answer, this is the last known account.
    const auto account = app.account_status.get();
    const auto recovery_key = app.protection.enable(app.engine.next_stop());
    record_identity(app, account);
    refresh_status(app);
    return recovery_key;
}

Json protect_confirm(App& app, JsonView) {
    app.protection.confirm_saved();
    return nullptr;
}

Json protect_abort(App& app, JsonView) {
    app.protection.abort_enable();
    // The file is kept when protection is still on after the abort, since the lock screen needs it
    // then.
    if (!app.protection.status().is_protected) remove_if_present(app.paths.identity_file());
    return nullptr;
}

Json protect_disable(App& app, JsonView) {
    // Comes before the removal: if it throws, the identity file stays for the lock screen.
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
