#pragma once

#include <filesystem>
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
void store_export_transfer(Store& store, const TransferFile& file);

}  // namespace tavro
