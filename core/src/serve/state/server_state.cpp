#include "state/server_state.h"

#include "db/limits.h"
#include "transforms/script_functions.h"

namespace tavro {

namespace {

StoreHooks store_hooks(std::stop_token stop) {
    auto hooks = script_functions();
    hooks.install_functions = [install = hooks.install_functions, stop](Store& store, db::Connection& db) {
        install(store, db);
        db::stop_limited_statements(db, stop);
    };
    return hooks;
}

}  // namespace

ServerState::ServerState(std::filesystem::path data_dir, std::string master_key, std::string default_workspace)
    : registry(std::move(data_dir), std::move(master_key), std::move(default_workspace), store_hooks(stop.token())) {}

ServerState::~ServerState() {
    stop.raise();
    pool.stop();
}

}  // namespace tavro
