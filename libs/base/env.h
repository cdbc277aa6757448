#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tavro {

// A variable of the environment; absent when it is unset or not valid UTF-8.
std::optional<std::string> env(const char* name);

std::string env_or(const char* name, std::string_view fallback);

// A whole number, held between the bounds however many digits it has. Any other text, also one with a minus, gives the
// fallback.
std::int64_t env_number(const char* name, std::int64_t fallback, std::int64_t least, std::int64_t most);

}  // namespace tavro
