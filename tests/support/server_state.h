#pragma once

#include "state/server_state.h"
#include "support/space.h"

namespace tavro::test {

// Those of a server that may reach the test's peers on this machine, and does not wait long before it tries again.
inline Settings peer_settings() {
    Settings settings;
    settings.local_addresses = net::LocalAddresses::allowed;
    settings.connectors.first_delay = std::chrono::milliseconds(1);
    return settings;
}

// What the requests of a running server share, over a data folder of its own.
struct Server {
    explicit Server(Settings settings = Settings()) : state(in_own_folder(std::move(settings)), kMasterKey) {}

    TempFolder folder;
    ServerState state;
    operator ServerState&() { return state; }

  private:
    Settings in_own_folder(Settings settings) {
        settings.data_dir = folder.path();
        return settings;
    }
};

}  // namespace tavro::test
