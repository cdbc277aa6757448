/*
 * Builds paths from the build and source folders fixed at compile time.
 */
#include "support/programs.h"

namespace tavro::test {

std::string built_file(std::string_view name) { return TAVRO_BUILD "/" + std::string(name); }

std::string source_file(std::string_view path) { return TAVRO_SOURCES "/" + std::string(path); }

std::string browser_in(const std::filesystem::path& folder) {
    const auto link = folder / "browser";
    // Throws if the link exists, so a folder takes one call.
    std::filesystem::create_symlink(source_file("tests/support/browser"), link);
    return link;
}

}  // namespace tavro::test
