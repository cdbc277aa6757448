#include "server/existing_workspace.h"

#include <fmt/format.h>

#include "server/master_key.h"
#include "store/layout.h"

namespace tavro {

// Both the keychain and a Store create what they do not find, so the workspace is looked for first.
Store open_existing_workspace(const Settings& settings) {
    const auto& data_dir = settings.data_dir;
    const auto& name = settings.workspace;
    if (!workspace_exists(data_dir, name)) throw Error(fmt::format("no workspace '{}' in {}", name, data_dir.string()));
    return Store(data_dir, name, load_or_unlock_master_key(settings));
}

}  // namespace tavro
