#include "core/paths.h"

#include <cstdlib>

#include "base/crypto.h"
#include "base/error.h"
#include "base/files.h"
#include "base/platform.h"
#include "base/text.h"
#include "core/attempt.h"

namespace tavro::desktop {

namespace fs = std::filesystem;

namespace {

// Paths need not be UTF-8, so the variables here are read as they are and not through `env`.
fs::path usual_folder() {
    const char* home = std::getenv("HOME");
    return fs::path(home ? home : ".") / "Library" / "Application Support" / "Tavro";
}

}  // namespace

Paths Paths::resolve() {
    const char* chosen = std::getenv("TAVRO_DATA_APP_DIR");
    return {chosen ? fs::path(chosen) : usual_folder()};
}

std::string default_data_dir() { return clean_utf8((usual_folder() / "data").string()); }

std::optional<fs::path> program_file() {
    const auto program = platform::program_path();
    if (!program.has_parent_path()) return std::nullopt;
    return program;
}

std::optional<fs::path> find_core_executable() {
    const auto program = program_file();
    if (!program) return std::nullopt;
    const auto folder = program->parent_path();
    for (const char* place : {"../Resources/tavro-core", "tavro-core"}) {
        std::error_code missing;
        if (fs::is_regular_file(folder / place, missing)) return folder / place;
    }
    return std::nullopt;
}

void create_folder(const fs::path& folder) {
    std::error_code error;
    // The empty path is the working folder, as in the paths that are made from it.
    if (!folder.empty()) fs::create_directories(folder, error);
    if (error) throw Error(error.message());
}

std::string kept_random_hex(const fs::path& file, std::size_t byte_count) {
    const std::string kept(trim(read_if_present(file).value_or("")));
    if (kept.size() == 2 * byte_count && unhex(kept)) return kept;
    auto made = random_hex(byte_count);
    succeeds([&] {
        create_folder(file.parent_path());
        write_file(file, made);
    });
    return made;
}

}  // namespace tavro::desktop
