#include "base/if_present.h"

#include "base/error.h"
#include "base/files.h"

namespace tavro {

std::optional<std::string> read_if_present(const std::filesystem::path& file) {
    try {
        return read_file(file);
    } catch (const Error&) {
        return std::nullopt;
    }
}

void remove_if_present(const std::filesystem::path& file) {
    std::error_code ignored;
    std::filesystem::remove(file, ignored);
}

}  // namespace tavro
