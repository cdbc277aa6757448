#include "store/journal.h"

#include <algorithm>
#include <iterator>

namespace tavro {

namespace {

using namespace std::chrono_literals;

// For how long writes may be held back by a journal that has become so long. A try ends well when no read lasts longer
// than half the patience: it waits for those that were there at its beginning, and then for those that began meanwhile.
struct Step {
    std::uintmax_t length;
    std::chrono::milliseconds patience;
};
constexpr Step kSteps[] = {{96 << 20, 250ms}, {256 << 20, 6s}, {480 << 20, 30s}};

// Where reads last longer than the patience, writes wait in vain. So the same patience is tried again only after a
// pause.
constexpr int kPauseForPatience = 10;

}  // namespace

JournalFolding::JournalFolding(const std::filesystem::path& database) : journal_(database.string() + "-wal") {}

std::uintmax_t JournalFolding::length() const {
    std::error_code none_yet;
    const auto length = std::filesystem::file_size(journal_, none_yet);
    return none_yet ? 0 : length;
}

bool JournalFolding::is_due() const {
    const bool is_long = length() > kSteps[0].length;
    return (asked_ || is_long) && (patience() > failed_ || std::chrono::steady_clock::now() >= next_);
}

std::chrono::milliseconds JournalFolding::patience() const {
    const auto longer = std::ranges::upper_bound(kSteps, length(), {}, &Step::length);
    return longer == std::begin(kSteps) ? longer->patience : std::prev(longer)->patience;
}

void JournalFolding::fold(const EmptyJournal& empty) {
    const auto patience = this->patience();
    asked_ = false;
    failed_ = 0ms;
    if (empty(patience)) return;
    asked_ = true;
    failed_ = patience;
    next_ = std::chrono::steady_clock::now() + kPauseForPatience * patience;
}

}  // namespace tavro
