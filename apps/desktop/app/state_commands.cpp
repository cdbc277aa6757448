// What the window shows of the application itself, and the commands that restart the server.

#include "app/app.h"
#include "app/command.h"
#include "app/launch.h"
#include "app/status.h"
#include "base/files.h"
#include "base/json.h"
#include "base/text.h"

namespace tavro::desktop {

namespace {

// Port, version and encryption may be unknown and are then null, which the page can tell from 0 or
// false.
Json engine_json(const EngineStatus& engine) {
    return {{"available", engine.available},
            {"running", engine.running},
            {"port", or_null(engine.port)},
            {"workspace", engine.workspace},
            {"version", or_null(engine.version)},
            {"encrypted", or_null(engine.encrypted)},
            {"detail", engine.detail},
            {"work", engine.work}};
}

// Joins the state of the protection with a text from the engine's status, because the lock screen
// needs both.
Json lock_json(const ProtectionStatus& lock, const std::string& left_to_person) {
    Json answer = {{"protected", lock.is_protected},
                   {"locked", lock.locked},
                   {"availability", availability_name(lock.availability)},
                   {"reason", or_null(availability_reason(lock.availability))},
                   {"recovery_primary", lock.recovery_primary},
                   {"has_recovery", lock.has_recovery},
                   {"retry_in", lock.retry_in}};
    // The key is missing altogether when nothing is left to the person, so the page can test for
    // its presence.
    if (!left_to_person.empty()) answer["open_in_browser"] = left_to_person;
    return answer;
}

// Gathers the whole state in one answer. The engine's status is read once, so that the engine's
// part and the lock's part describe the same moment. The settings come from the disk and may be
// newer than those the running server started with.
Json get_state(App& app, JsonView) {
    const auto settings = Settings::load(app.paths);
    const auto engine = app.engine.status();
    return {{"engine", engine_json(engine)},
            {"lock", lock_json(app.protection.status(), engine.left_to_person)},
            {"settings", settings.json()},
            {"account", app.account_status.get()},
            {"identity", parse_json(read_if_present(app.paths.identity_file()).value_or("")).value_or(Json())},
            {"connector_url", app.config.connector_url},
            {"update_ready", or_null(app.updates.ready())},
            {"updater", app.config.has_updater()},
            {"paths", {{"data", settings.data_dir}, {"root", clean_utf8(app.paths.root.string())}}}};
}

// Returns before the server is up, as the start runs in the background; the page learns the
// outcome from get_state. On protected data this locks instead of restarting.
Json restart_engine(App& app, JsonView) {
    spawn_engine(app);
    return nullptr;
}

Json save_settings(App& app, JsonView arguments) {
    // Saved before the restart, because the start loads the settings from the disk when its turn
    // comes. In the other order the server could come up with the old ones.
    Settings::decode(arguments.json("settings")).value().normalized().save(app.paths);
    return restart_engine(app, arguments);
}

}  // namespace

// The arguments of save_settings are passed on to restart_engine, which ignores them.
Commands state_commands() {
    return {
        {"get_state", {}, get_state},
        {"restart_engine", {}, restart_engine},
        {"save_settings", {{"settings", Parameter::settings}}, save_settings},
    };
}

}  // namespace tavro::desktop
