#pragma once

#include <filesystem>
#include <optional>

// The folder from which a person loads the companion extension into their browser.
namespace tavro {

struct CompanionFolders {
    // Absent: what `companion_source` finds.
    std::optional<std::filesystem::path> source;
    // The copy is its folder `extension`.
    std::filesystem::path target;
};

// The first of these with a manifest.json: `companion` beside the program, `apps/extension` in one of the six folders
// above it.
std::optional<std::filesystem::path> companion_source(const std::filesystem::path& program);

// Replaces the installed copy by one of the source, and gives its folder. Absent without a source and when the copy
// fails, which leaves the earlier one in place.
std::optional<std::filesystem::path> companion_extension_install(const CompanionFolders& folders);

}  // namespace tavro
