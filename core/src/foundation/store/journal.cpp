#include "store/journal.h"

#include <algorithm>

namespace tavro {

namespace {

constexpr std::uintmax_t kLong = 96 << 20;

// Reads that last longer than the patience keep writes waiting in vain, so the next try comes late. A journal of five
// times that length gets the longest patience, and hardly any read lasts longer.
constexpr std::chrono::milliseconds kFirstPatience{250}, kLongestPatience{30'000};
constexpr int kPauseForPatience = 10;

}  // namespace

JournalFolding::JournalFolding(const std::filesystem::path& database) : journal_(database.string() + "-wal") {}

std::uintmax_t JournalFolding::length() const {
    std::error_code none_yet;
    const auto length = std::filesystem::file_size(journal_, none_yet);
    return none_yet ? 0 : length;
}

bool JournalFolding::is_due() const {
    return (asked_ || length() > kLong) && std::chrono::steady_clock::now() >= next_;
}

std::chrono::milliseconds JournalFolding::patience() const {
    const auto times = std::clamp(static_cast<double>(length()) / kLong, 1.0, 10.0);
    const auto patience = std::chrono::duration_cast<std::chrono::milliseconds>(kFirstPatience * times * times * times);
    return std::min(patience, kLongestPatience);
}

void JournalFolding::fold(const EmptyJournal& empty) {
    const auto patience = this->patience();
    asked_ = false;
    if (empty(patience)) return;
    asked_ = true;
    next_ = std::chrono::steady_clock::now() + kPauseForPatience * patience;
}

}  // namespace tavro
