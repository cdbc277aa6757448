/*
 * Copies the workspace's database into a temporary file that takes the target's name once it is
 * complete, and words the refusal of a file above the import limit.
 */
#include "transfer/export.h"

#include <fmt/format.h>

#include "base/files.h"
#include "store/attached_file.h"

namespace tavro {

namespace {

void refuse_own_file(const Store& store, const std::filesystem::path& target) {
    // The empty suffix stands for the database itself, the others for the files that SQLite keeps
    // beside it in WAL mode.
    for (const auto* suffix : {"", "-wal", "-shm"}) {
        std::error_code missing;
        // This compares the files and not their spelling, so a link to the database is caught too.
        // With an error code, a target that does not exist yet gives false instead of an
        // exception.
        if (std::filesystem::equivalent(target, store.file().string() + suffix, missing))
            throw Error(target.string() + " is the workspace's own file");
    }
}

}  // namespace

void write_transfer_file(Store& store, const TransferFile& file) try {
    refuse_own_file(store, file.path);
    TemporaryFile copy(file.path);
    auto db = store.open_for_copy();
    WorkspaceCopy(db, copy.path(), file.key).write();
    copy.keep_as(file.path);
} catch (const db::Error& error) {
    throw Error("export failed: " + error.message());
} catch (const Error& error) {
    throw Error(std::string("export failed: ") + error.what());
}

std::optional<std::string> too_large_to_import(std::uintmax_t size) {
    constexpr std::uintmax_t kMegabyte = 1 << 20;
    // The limit itself still fits. A file of 1,610,612,736 bytes is reported as 1536 MB against
    // 1024 MB.
    if (size <= kLargestImport) return std::nullopt;
    return fmt::format(
        "the file may have {} MB, and an import takes {} MB at most. A larger space moves as a backup, together with the "
        "master key: docs/transfer.md tells how",
        size / kMegabyte, kLargestImport / kMegabyte);
}

}  // namespace tavro
