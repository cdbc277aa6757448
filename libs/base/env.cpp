#include "base/env.h"

#include <cstdlib>

#include "base/text.h"

namespace tavro {

std::optional<std::string> env(const char* name) {
    const char* value = std::getenv(name);
    if (!value || !valid_utf8(value)) return std::nullopt;
    return std::string(value);
}

std::string env_or(const char* name, std::string_view fallback) { return env(name).value_or(std::string(fallback)); }

}  // namespace tavro
