#pragma once

#include <filesystem>

namespace tavro::desktop {

// Packs the MCP bundle with the script of the checkout that the program lies in. False when it lies in none; fails when
// the script does.
//
// For development builds only. Above an installed program the search could find a stranger's script, so only the
// `main` of such a build may name this function: a release does not link it then.
bool pack_bundle_in_checkout(const std::filesystem::path& program, const std::filesystem::path& target);

}  // namespace tavro::desktop
