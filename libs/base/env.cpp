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

std::vector<std::filesystem::path> shared_data_folders() {
    const auto or_default = [](const char* name, const std::string& fallback) {
        const auto value = env_or(name, "");
        return value.empty() ? fallback : value;
    };
    std::vector<std::filesystem::path> folders = {or_default("XDG_DATA_HOME", env_or("HOME", "") + "/.local/share")};
    for (const auto& folder : split(or_default("XDG_DATA_DIRS", "/usr/local/share:/usr/share"), ':'))
        folders.emplace_back(folder);
    return folders;
}

}  // namespace tavro
