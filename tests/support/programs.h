#pragma once

#include <string>
#include <string_view>

namespace tavro::test {

// The path of a program or file that this build made, such as "tavro-core".
std::string built_file(std::string_view name);
// The path of a file of this checkout, such as "tools/run".
std::string source_file(std::string_view path);

}  // namespace tavro::test
