/*
 * Reads a gzipped tar entry by entry and writes each one below the target folder. Each header's
 * path and type are checked before anything is made for it; then a folder is created, or a file's
 * data is copied in blocks. An error throws out of the loop and leaves the entries written so far.
 */
#include "app/update/unpack.h"

#include <archive.h>
#include <archive_entry.h>
#include <fmt/format.h>

#include <algorithm>
#include <memory>

#include "base/error.h"
#include "base/files.h"

namespace tavro::desktop {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t kBlockSize = 64 * 1024;
// An archive's other bits are dropped: no file gets a set-user-id bit or becomes writable for others.
constexpr mode_t kKeptModeBits = 0755;

// The library may have no text for an error, hence the fallback.
[[noreturn]] void fail(archive* source) {
    const char* reason = archive_error_string(source);
    throw Error(fmt::format("the archive cannot be read: {}", reason ? reason : "it is damaged"));
}

fs::path checked_path(archive_entry* entry) {
    const char* name = archive_entry_pathname(entry);
    const fs::path path = name ? name : "";
    // The count compares whole path components: "a/../b" is refused, while a file named "a..b"
    // passes.
    if (path.empty() || path.is_absolute() || std::ranges::count(path, fs::path("..")) > 0)
        throw Error(fmt::format("the archive's entry '{}' leads out of its folder", path.string()));
    const auto type = archive_entry_filetype(entry);
    // A symbolic link fails by its type. A hard link can carry the type of a regular file, so it
    // is asked for separately.
    if (archive_entry_hardlink(entry) || (type != AE_IFREG && type != AE_IFDIR))
        throw Error(fmt::format("the archive's entry '{}' is neither a file nor a folder", path.string()));
    return path;
}

// Our umask is for a person's data. Other users of an installation need what the archive grants them.
void set_mode(const fs::path& path, mode_t mode) { fs::permissions(path, fs::perms(mode & kKeptModeBits)); }

void unpack_file(archive* source, const fs::path& target, mode_t mode, const std::stop_token& cancel) {
    // An archive may list a file before its folder, or not list the folder at all.
    fs::create_directories(target.parent_path());
    TemporaryFile file(target);
    char buffer[kBlockSize];
    // Zero ends the entry's data and the loop; a negative size is an error.
    while (const auto size = archive_read_data(source, buffer, sizeof buffer)) {
        if (size < 0) fail(source);
        if (cancel.stop_requested()) throw Error("the application is ending");
        file.append({buffer, static_cast<std::size_t>(size)});
    }
    // The mode is set before the file gets its final name, so it never appears there with other
    // permissions.
    set_mode(file.path(), mode | kOwnerOnly);
    file.keep_as(target);
}

}  // namespace

void unpack_archive(const fs::path& file, const fs::path& folder, const std::stop_token& cancel) {
    const std::unique_ptr<archive, decltype(&archive_read_free)> reader(archive_read_new(), archive_read_free);
    archive* const source = reader.get();
    archive_read_support_filter_gzip(source);
    archive_read_support_format_tar(source);
    if (archive_read_open_filename(source, file.c_str(), kBlockSize) != ARCHIVE_OK) fail(source);

    archive_entry* entry = nullptr;
    for (int status; (status = archive_read_next_header(source, &entry)) != ARCHIVE_EOF;) {
        // With a warning the entry is still usable; any other status ends the unpacking.
        if (status != ARCHIVE_OK && status != ARCHIVE_WARN) fail(source);
        const auto target = folder / checked_path(entry);
        if (archive_entry_filetype(entry) == AE_IFDIR) {
            fs::create_directories(target);
            // The owner's bits are added so that later entries can be written into a folder that
            // the archive marks read-only: 0555 becomes 0755.
            set_mode(target, archive_entry_perm(entry) | S_IRWXU);
        } else {
            unpack_file(source, target, archive_entry_perm(entry), cancel);
        }
    }
}

}  // namespace tavro::desktop
