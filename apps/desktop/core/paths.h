#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace tavro::desktop {

// The application folder, which holds the application's own files. The server's data lie in the data folder.
struct Paths {
    // Creates nothing.
    static Paths resolve();

    std::filesystem::path settings_file() const { return root / "settings.json"; }
    std::filesystem::path identity_file() const { return root / "protected-identity.json"; }

    std::filesystem::path root;
};

// It lies under HOME even when TAVRO_DATA_APP_DIR moves the application folder.
std::string default_data_dir();

// The file of the running program; absent when the system does not tell.
std::optional<std::filesystem::path> program_file();

// The server among the application's resources, else beside the program.
std::optional<std::filesystem::path> find_core_executable();

// Creates the folder with its parents. Fails with the system's reason.
void create_folder(const std::filesystem::path& folder);

// So many random bytes in hexadecimal, the same at every call: they are made on first use and kept in that file, which
// only its owner reads. A folder that takes no file gives others each time.
std::string kept_random_hex(const std::filesystem::path& file, std::size_t byte_count);

}  // namespace tavro::desktop
