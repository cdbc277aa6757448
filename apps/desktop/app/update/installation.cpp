#include "app/update/installation.h"

#include <archive.h>
#include <archive_entry.h>
#include <fmt/format.h>
#include <spdlog/spdlog.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <set>

#include "base/error.h"
#include "base/files.h"
#include "base/platform.h"

namespace tavro::desktop {

namespace {

namespace fs = std::filesystem;

bool holds_only_the_application(const fs::path& folder) {
    std::set<std::string> names;
    for (const auto& entry : fs::directory_iterator(folder)) names.insert(entry.path().filename());
    return names == std::set<std::string>{"bin", "Resources"};
}

fs::path installation_of(const fs::path& program) {
    const auto folder = program.parent_path().parent_path();
    if (program.parent_path().filename() != "bin" || !holds_only_the_application(folder))
        throw Error("this program does not lie in an installation: a folder with bin and Resources and nothing else");
    return folder;
}

void require_program(const fs::path& unpacked, const fs::path& name) {
    if (!fs::is_regular_file(unpacked / name) || ::access((unpacked / name).c_str(), X_OK) != 0)
        throw Error(fmt::format("the archive does not hold the program {}", name.string()));
}

constexpr std::size_t kBlockSize = 64 * 1024;
// An archive's other bits are dropped: no file gets a set-user-id bit or becomes writable for others.
constexpr mode_t kKeptModeBits = 0755;

[[noreturn]] void fail(archive* source) {
    const char* reason = archive_error_string(source);
    throw Error(fmt::format("the archive cannot be read: {}", reason ? reason : "it is damaged"));
}

fs::path checked_path(archive_entry* entry) {
    const char* name = archive_entry_pathname(entry);
    const fs::path path = name ? name : "";
    if (path.empty() || path.is_absolute() || std::ranges::count(path, fs::path("..")) > 0)
        throw Error(fmt::format("the archive's entry '{}' leads out of its folder", path.string()));
    const auto type = archive_entry_filetype(entry);
    if (archive_entry_hardlink(entry) || (type != AE_IFREG && type != AE_IFDIR))
        throw Error(fmt::format("the archive's entry '{}' is neither a file nor a folder", path.string()));
    return path;
}

// Our umask is for a person's data. Other users of an installation need what the archive grants them.
void set_mode(const fs::path& path, mode_t mode) { fs::permissions(path, fs::perms(mode & kKeptModeBits)); }

void unpack_file(archive* source, const fs::path& target, mode_t mode, const std::stop_token& cancel) {
    fs::create_directories(target.parent_path());
    TemporaryFile file(target);
    char buffer[kBlockSize];
    while (const auto size = archive_read_data(source, buffer, sizeof buffer)) {
        if (size < 0) fail(source);
        if (cancel.stop_requested()) throw Error("the application is ending");
        file.append({buffer, static_cast<std::size_t>(size)});
    }
    set_mode(file.path(), mode | kOwnerOnly);
    file.keep_as(target);
}

// Unpacks a .tar.gz file into an empty folder; when this returns, the files are on the disk. Fails on an entry with an
// absolute path or "..", on a link and on whatever else is neither a file nor a folder.
void unpack_archive(const fs::path& file, const fs::path& folder, const std::stop_token& cancel) {
    const std::unique_ptr<archive, decltype(&archive_read_free)> reader(archive_read_new(), archive_read_free);
    archive* const source = reader.get();
    archive_read_support_filter_gzip(source);
    archive_read_support_format_tar(source);
    if (archive_read_open_filename(source, file.c_str(), kBlockSize) != ARCHIVE_OK) fail(source);

    archive_entry* entry = nullptr;
    for (int status; (status = archive_read_next_header(source, &entry)) != ARCHIVE_EOF;) {
        if (status != ARCHIVE_OK && status != ARCHIVE_WARN) fail(source);
        const auto target = folder / checked_path(entry);
        if (archive_entry_filetype(entry) == AE_IFDIR) {
            fs::create_directories(target);
            set_mode(target, archive_entry_perm(entry) | S_IRWXU);
        } else {
            unpack_file(source, target, archive_entry_perm(entry), cancel);
        }
    }
}

}  // namespace

InstallationSwap::InstallationSwap(const fs::path& program)
    : program_(program),
      installation_(installation_of(program)),
      work_(installation_.parent_path() / fmt::format(".{}.update", installation_.filename().string())) {
    // The name is always the same, so that the next update clears what a killed one left.
    fs::remove_all(work_);
    if (::mkdir(work_.c_str(), S_IRWXU) != 0)
        throw Error(fmt::format("cannot write beside {}: {}", installation_.string(), std::strerror(errno)));
}

InstallationSwap::~InstallationSwap() {
    std::error_code error;
    fs::remove_all(work_, error);
    if (error) spdlog::warn("cannot remove {}: {}", work_.string(), error.message());
}

void InstallationSwap::unpack(const std::stop_token& cancel) {
    unpack_archive(archive(), unpacked(), cancel);
    require_program(unpacked(), "Tavro/bin" / program_.filename());
    require_program(unpacked(), "Tavro/Resources/tavro-core");
    fs::remove(archive());
}

void InstallationSwap::swap() {
    // Whatever was put into the folder meanwhile would go with the old version.
    installation_of(program_);
    platform::exchange_paths(unpacked() / "Tavro", installation_);
}

}  // namespace tavro::desktop
