#include "hub/companion_folder.h"

#include <spdlog/spdlog.h>

#include <mutex>
#include <vector>

#include "base/platform.h"

namespace tavro {

namespace {

namespace fs = std::filesystem;

constexpr int kFoldersAbove = 6;

void copy_dir_recursive(const fs::path& source, const fs::path& destination) {
    fs::create_directories(destination);
    for (const auto& entry : fs::directory_iterator(source)) {
        const auto name = entry.path().filename().string();
        if (name.starts_with('.') || name == "node_modules" || name == "test") continue;
        if (fs::is_directory(entry.symlink_status())) {
            copy_dir_recursive(entry.path(), destination / name);
        } else {
            fs::copy_file(entry.path(), destination / name);
        }
    }
}

fs::path install(const fs::path& source, const fs::path& folder) {
    // The folder belongs to the user and not to one server, so the lock is the process's.
    static std::mutex one_at_a_time;
    const std::lock_guard lock(one_at_a_time);
    const auto staging = folder / "extension.new", target = folder / "extension";
    fs::remove_all(staging);
    copy_dir_recursive(source, staging);
    fs::remove_all(target);
    fs::rename(staging, target);
    return target;
}

}  // namespace

std::optional<fs::path> companion_source(const fs::path& program) {
    std::vector<fs::path> places = {program.parent_path() / "companion"};
    auto above = program;
    for (int level = 0; level < kFoldersAbove; ++level) {
        above = above.parent_path();
        places.push_back(above / "apps/extension");
    }
    std::error_code unreadable;
    for (const auto& place : places)
        if (fs::is_regular_file(place / "manifest.json", unreadable)) return place;
    return std::nullopt;
}

std::optional<fs::path> companion_extension_install(const CompanionFolders& folders) {
    try {
        const auto source = folders.source ? folders.source : companion_source(platform::program_path());
        return source ? std::optional(install(*source, folders.target)) : std::nullopt;
    } catch (const fs::filesystem_error& error) {
        spdlog::warn("the companion extension is not copied: {}", error.what());
        return std::nullopt;
    }
}

}  // namespace tavro
