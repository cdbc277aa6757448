#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "store/store.h"

namespace tavro {

// A complete copy of a workspace's database, encrypted with a key of its own.
struct TransferFile {
    std::filesystem::path path;
    std::string key;  // 64 hexadecimal characters
};

// Writes the file, readable by its owner only. One that is already there is replaced only by a complete copy. Fails
// with "export failed: ...".
void write_transfer_file(Store& store, const TransferFile& file);

inline constexpr std::uintmax_t kLargestImport = 1 << 30;
// Tells of a file of that size that no import takes it, and how the workspace moves otherwise. Absent for one that
// fits.
std::optional<std::string> too_large_to_import(std::uintmax_t size);

}  // namespace tavro
