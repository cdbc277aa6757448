#include "server/go_back_command.h"

#include <cstdlib>
#include <iostream>

#include "base/error.h"
#include "server/data_folder_lock.h"
#include "server/master_key.h"
#include "store/going_back.h"

namespace tavro {

namespace {

constexpr int kNotGoneBack = 1;

constexpr const char* kUsage = R"(usage: go-back COPY

Puts a copy of the workspace, from the folder `backups`, into its place while the server is stopped. What the workspace
was stays beside it.)";

}  // namespace

int go_back(const Settings& settings, const std::string& copy) try {
    if (copy.empty() || copy.starts_with("--")) throw Error(kUsage);
    const auto lock = lock_without_server(settings.data_dir);
    const auto workspace = workspace_file(settings.data_dir, settings.workspace, load_or_unlock_master_key(settings));
    const auto kept = go_back_to_copy(workspace, copy);
    std::cout << "The workspace '" << settings.workspace << "' is as it was in " << copy << ".\n";
    if (kept)
        std::cout << "What it was until now is kept in " << kept->string()
                  << ": delete that once everything is right.\n";
    std::cout << "Start Tavro again." << std::endl;
    return EXIT_SUCCESS;
} catch (const std::exception& error) {
    std::cerr << error.what() << std::endl;
    return kNotGoneBack;
}

}  // namespace tavro
