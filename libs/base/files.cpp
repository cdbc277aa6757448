#include "base/files.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <spdlog/spdlog.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>

#include "base/crypto.h"
#include "base/error.h"

namespace tavro {

namespace {

constexpr std::string_view kTemporary = ".tmp";

[[noreturn]] void fail(std::string_view action, const std::filesystem::path& file) {
    const char* reason = std::strerror(errno);
    throw Error(fmt::format("cannot {} {}: {}", action, file.string(), reason));
}

}  // namespace

void flush_folder_of(const std::filesystem::path& file) {
    const auto path = file.has_parent_path() ? file.parent_path() : ".";
    const Descriptor folder(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    // Some file systems cannot flush a folder and say so with EINVAL.
    if (!folder || (::fsync(folder.number()) != 0 && errno != EINVAL)) fail("write", file);
}

Descriptor& Descriptor::operator=(Descriptor&& other) noexcept {
    close();
    number_ = std::exchange(other.number_, -1);
    return *this;
}

void Descriptor::close() noexcept {
    if (number_ >= 0) ::close(number_);
    number_ = -1;
}

TemporaryFile::TemporaryFile(const std::filesystem::path& beside, mode_t mode)
    : path_(fmt::format("{}.{}{}", beside.string(), random_hex(6), kTemporary)),
      file_(::open(path_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode)) {
    if (!file_) fail("write", beside);
}

TemporaryFile::~TemporaryFile() {
    if (!kept_) ::unlink(path_.c_str());
}

void TemporaryFile::append(std::string_view bytes) {
    while (!bytes.empty()) {
        const auto written = ::write(file_.number(), bytes.data(), bytes.size());
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) fail("write", path_);
        bytes.remove_prefix(static_cast<std::size_t>(written));
    }
}

void TemporaryFile::keep_as(const std::filesystem::path& target) {
    if (::fsync(file_.number()) != 0 || std::rename(path_.c_str(), target.c_str()) != 0) fail("write", target);
    kept_ = true;
    file_.close();
    flush_folder_of(target);
}

void remove_leftovers(const std::filesystem::path& beside) {
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(beside.parent_path(), error)) {
        const auto name = entry.path().filename().string();
        if (!name.starts_with(beside.filename().string() + '.') || !name.ends_with(kTemporary)) continue;
        if (!std::filesystem::remove(entry, error)) spdlog::warn("{} is not removed: {}", name, error.message());
    }
}

void write_file(const std::filesystem::path& file, std::string_view bytes, mode_t mode) {
    TemporaryFile temporary(file, mode);
    temporary.append(bytes);
    temporary.keep_as(file);
}

std::string read_file(const std::filesystem::path& file) {
    const Descriptor source(::open(file.c_str(), O_RDONLY | O_CLOEXEC));
    if (!source) fail("read", file);
    std::string bytes;
    char buffer[65536];
    while (true) {
        const auto size = ::read(source.number(), buffer, sizeof buffer);
        if (size == 0) return bytes;
        if (size > 0) bytes.append(buffer, static_cast<std::size_t>(size));
        if (size < 0 && errno != EINTR) fail("read", file);
    }
}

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
