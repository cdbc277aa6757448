#pragma once

#include <filesystem>
#include <optional>

#include "store/layout.h"

namespace tavro {

// Puts a copy of the workspace (store/backups.h) into its place, while nobody has it open. The copy is checked first. A
// stop at any moment leaves the workspace as it was or as the copy has it.
//
// What the workspace was stays beside it, in the file that this gives; absent when there was none.
std::optional<std::filesystem::path> go_back_to_copy(const WorkspaceFile& workspace, const std::filesystem::path& copy);

}  // namespace tavro
