#include "store/journal.h"

namespace tavro {

namespace {

constexpr std::uintmax_t kLongest = 96 << 20;

// Writes wait for the queries under way and for those that begin until the first have ended. One that lasts longer than
// the patience keeps them waiting in vain, so the next try comes late, and then waits longer.
constexpr std::chrono::seconds kFirstPatience{10}, kLongestPatience{30};
constexpr int kPauseForPatience = 10;

}  // namespace

JournalFolding::JournalFolding(const std::filesystem::path& database)
    : journal_(database.string() + "-wal"), patience_(kFirstPatience, kLongestPatience) {}

std::uintmax_t JournalFolding::length() const {
    std::error_code none_yet;
    const auto length = std::filesystem::file_size(journal_, none_yet);
    return none_yet ? 0 : length;
}

bool JournalFolding::is_due() const {
    return (asked_ || length() > kLongest) && std::chrono::steady_clock::now() >= next_;
}

void JournalFolding::fold(const EmptyJournal& empty) {
    asked_ = false;
    if (empty(patience_.next())) {
        patience_.reset();
        return;
    }
    asked_ = true;
    next_ = std::chrono::steady_clock::now() + kPauseForPatience * patience_.take();
}

}  // namespace tavro
