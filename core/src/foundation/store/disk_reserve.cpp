#include "store/disk_reserve.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>

#include "base/files.h"
#include "base/platform.h"

namespace tavro {

namespace {

namespace fs = std::filesystem;

// A DELETE writes each row that goes into the history, and all that through the journal.
constexpr std::uintmax_t kMost = 64 << 20, kLeast = 64 << 10;
constexpr std::uintmax_t kShareOfDisk = 16, kPlenty = 4;

fs::space_info space_beside(const fs::path& file) {
    std::error_code unknown;
    const auto space = fs::space(file.parent_path(), unknown);
    return unknown ? fs::space_info{0, 0, 0} : space;
}

// The file is empty while its room is lent, so that the next process knows it after a kill.
bool is_lent(const fs::path& file) {
    std::error_code absent;
    return fs::is_empty(file, absent) && !absent;
}

}  // namespace

DiskReserve::DiskReserve(const fs::path& data_dir)
    : file_(fs::absolute(data_dir) / "reserve"), whole_(std::min(space_beside(file_).capacity / kShareOfDisk, kMost)) {}

std::uintmax_t DiskReserve::length() const {
    std::error_code none_yet;
    const auto length = fs::file_size(file_, none_yet);
    return none_yet ? 0 : length;
}

bool DiskReserve::is_needed() const { return space_beside(file_).available < kPlenty * whole_; }

void DiskReserve::renew() {
    const std::lock_guard lock(mutex_);
    if (loans_ == 0 && (is_lent(file_) || (length() < whole_ && !is_needed()))) hold();
}

void DiskReserve::lend() {
    const std::lock_guard lock(mutex_);
    ++loans_;
    std::error_code kept;
    if (length() > 0 && is_needed()) fs::resize_file(file_, 0, kept);
}

void DiskReserve::take_back() {
    const std::lock_guard lock(mutex_);
    if (--loans_ == 0 && is_lent(file_)) hold();
}

// Takes as much as there is. What is missing then comes back only when the disk has plenty, so that the reserve does
// not take every byte that somebody frees.
void DiskReserve::hold() {
    const Descriptor file(::open(file_.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, kOwnerOnly));
    if (!file) return;
    const auto room = this->length() + space_beside(file_).available;
    auto length = std::min(whole_, room - std::min(room, for_journal()));
    while (length >= kLeast && !platform::allocate(file.number(), length)) length -= length / 8;
}

}  // namespace tavro
