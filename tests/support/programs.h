#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace tavro::test {

// The path of a program or file that this build made, such as "tavro-core".
std::string built_file(std::string_view name);
// The path of a file of this checkout, such as "tools/run".
std::string source_file(std::string_view path);

// A browser for TAVRO_OPEN_CMD that keeps the last page in the file "page" of the folder.
std::string browser_in(const std::filesystem::path& folder);

}  // namespace tavro::test
