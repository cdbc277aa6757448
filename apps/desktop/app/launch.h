#pragma once

#include <stop_token>
#include <string>

#include "core/key_vault.h"

// Starting and stopping the server with the settings as they are at that moment.
namespace tavro::desktop {

class App;

// Starts or restarts the server in the background. Protected data are locked instead, at once: their key takes a
// sign-in in the browser, which only the person's click on "Unlock" begins. Does nothing when there is no server
// program.
void spawn_engine(App& app);

// Starts a server that has stopped or never started, and waits for it. False when one was there. The reason of a
// failure stands in the engine's status.
bool start_stopped_engine(App& app);

// Starts the server now, with this master key or with the one that it finds in the keychain. The token is one of
// `Engine::next_stop`.
void start_engine(App& app, const std::optional<std::string>& master_key, const std::stop_token& asked);

// Opens protected data with a copy of the key that lies in the clear, which ends the protection. False without one.
bool open_copy(App& app, const std::stop_token& asked);

// Locks the key and stops the server. An unlock or a start that is under way gives up.
void lock_and_stop(App& app);

// Proves a key by starting the server with it.
class EngineOpener : public KeyOpener {
  public:
    explicit EngineOpener(App& app) : app_(app) {}

    bool open(const std::string& master_key, const std::stop_token& cancel) override;
    void open_unprotected(const std::stop_token& cancel) override;

  private:
    App& app_;
};

}  // namespace tavro::desktop
