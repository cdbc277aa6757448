#include "state/server_state.h"

#include "transforms/script_functions.h"

namespace tavro {

ServerState::ServerState(std::filesystem::path data_dir, std::string master_key, std::string default_workspace)
    : registry(std::move(data_dir), std::move(master_key), std::move(default_workspace), script_functions()) {}

ServerState::~ServerState() {
    stop.raise();
    pool.stop();
}

}  // namespace tavro
