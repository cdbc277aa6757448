#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace tavro::test {

// The files of the folder that this process has open, also those whose names are gone. Each path can be opened.
inline std::vector<std::filesystem::path> open_files_in(const std::filesystem::path& folder) {
    std::vector<std::filesystem::path> files;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
        std::error_code closed;
        const auto target = std::filesystem::read_symlink(entry.path(), closed).string();
        if (target.starts_with(folder.string() + '/')) files.push_back(entry.path());
    }
    return files;
}

}  // namespace tavro::test
