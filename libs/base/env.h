#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tavro {

// A variable of the environment; absent when it is unset or not valid UTF-8.
std::optional<std::string> env(const char* name);

std::string env_or(const char* name, std::string_view fallback);

}  // namespace tavro
