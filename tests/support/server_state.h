#pragma once

#include "state/server_state.h"
#include "support/space.h"

namespace tavro::test {

// What the requests of a running server share, over a data folder of its own.
struct Server {
    TempFolder folder;
    ServerState state{folder.path(), kMasterKey, "default"};
    operator ServerState&() { return state; }
};

}  // namespace tavro::test
