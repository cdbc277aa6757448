#pragma once

#include <sys/types.h>

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

// Unless a function says otherwise, a failure here is an Error that names the file and the system's reason.
namespace tavro {

inline constexpr mode_t kOwnerOnly = 0600;

// An open file, pipe or socket that is closed when this goes.
class Descriptor {
  public:
    explicit Descriptor(int number = -1) : number_(number) {}
    ~Descriptor() { close(); }
    Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
    Descriptor& operator=(Descriptor&& other) noexcept;

    int number() const { return number_; }
    explicit operator bool() const { return number_ >= 0; }
    void close() noexcept;

  private:
    int number_;
};

// A new file under a name of its own, which is removed when this goes unless it was kept. It has its mode from its
// creation, so nobody else can open it in between.
class TemporaryFile {
  public:
    // The name is the given one followed by a random part and ".tmp". Its folder must exist.
    explicit TemporaryFile(const std::filesystem::path& beside, mode_t mode = kOwnerOnly);
    ~TemporaryFile();
    TemporaryFile(const TemporaryFile&) = delete;
    TemporaryFile& operator=(const TemporaryFile&) = delete;

    const std::filesystem::path& path() const { return path_; }
    void append(std::string_view bytes);
    // Flushes the file to the disk and renames it: after a crash the target is the old file or the whole new one.
    void keep_as(const std::filesystem::path& target);

  private:
    const std::filesystem::path path_;
    Descriptor file_;
    bool kept_ = false;
};

// Removes the temporary files that killed processes left beside this name. A failure is logged.
void remove_leftovers(const std::filesystem::path& beside);

// Replaces the file as a whole, through a TemporaryFile.
void write_file(const std::filesystem::path& file, std::string_view bytes, mode_t mode = kOwnerOnly);

// Makes a rename last: a new name is on the disk only once its folder is.
void flush_folder_of(const std::filesystem::path& file);

std::string read_file(const std::filesystem::path& file);

// Absent when the file cannot be read.
std::optional<std::string> read_if_present(const std::filesystem::path& file);

// For a file whose remaining does no harm, so a failure is not reported.
void remove_if_present(const std::filesystem::path& file);

}  // namespace tavro
