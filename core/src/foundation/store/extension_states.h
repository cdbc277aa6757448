#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "store/store.h"

// Which extensions a server has installed, as its default workspace records it, and where their files lie.
namespace tavro {

inline constexpr std::string_view kNotInstalled = "not_installed";
inline constexpr std::string_view kDownloading = "downloading";
inline constexpr std::string_view kInstalled = "installed";
inline constexpr std::string_view kInstallFailed = "failed";

struct ExtensionState {
    std::string state;
    std::optional<std::string> error = {};
};

// Never fails: a row that cannot be read is logged and counts as not installed.
ExtensionState extension_state(Store& store, std::string_view id);

struct ExtensionRecord {
    std::string_view id, state, version;
    std::int64_t bytes_total = 0;
    std::optional<std::string> error = {};
};
void save_extension_state(db::Connection& writer, const ExtensionRecord& record);
void delete_extension_state(db::Connection& writer, std::string_view id);
// Marks every download as interrupted, since none survives the server.
void fail_extension_downloads(db::Connection& writer);

// Holds one folder for each installed extension, named by its id.
inline std::filesystem::path extensions_folder(const Store& store) { return store.data_dir() / "extensions"; }

}  // namespace tavro
