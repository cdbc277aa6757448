#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tavro {

// A variable of the environment; absent when it is unset or not valid UTF-8.
std::optional<std::string> env(const char* name);

std::string env_or(const char* name, std::string_view fallback);

// Where the programs of a Linux desktop keep what others may read, such as icons. The person's own folder comes first.
std::vector<std::filesystem::path> shared_data_folders();

}  // namespace tavro
