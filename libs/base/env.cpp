#include "base/env.h"

#include <algorithm>
#include <cstdlib>

#include "base/text.h"

namespace tavro {

std::optional<std::string> env(const char* name) {
    const char* value = std::getenv(name);
    if (!value || !valid_utf8(value)) return std::nullopt;
    return std::string(value);
}

std::string env_or(const char* name, std::string_view fallback) { return env(name).value_or(std::string(fallback)); }

std::int64_t env_number(const char* name, std::int64_t fallback, std::int64_t least, std::int64_t most) {
    auto text = env_or(name, "");
    if (text.starts_with('+')) text.erase(0, 1);
    if (text.empty() || text.find_first_not_of("0123456789") != text.npos) return fallback;
    return std::clamp(parse_integer(text).value_or(most), least, most);
}

}  // namespace tavro
