#include "store/journal.h"

namespace tavro {

namespace {

constexpr std::uintmax_t kLongest = 64 << 20, kHuge = 1 << 30;

// The longest read under way decides how long the others wait. They wait for a moment at most, unless the journal takes
// so much room that once a minute they may wait for the end of any query.
struct Patience {
    std::chrono::milliseconds with_readers;
    std::chrono::seconds until_next_try;
};
constexpr Patience kUsual{std::chrono::milliseconds(250), std::chrono::seconds(3)};
constexpr Patience kWhenHuge{std::chrono::milliseconds(5'500), std::chrono::seconds(60)};

}  // namespace

JournalFolding::JournalFolding(const std::filesystem::path& database) : journal_(database.string() + "-wal") {}

std::uintmax_t JournalFolding::length() const {
    std::error_code none_yet;
    const auto length = std::filesystem::file_size(journal_, none_yet);
    return none_yet ? 0 : length;
}

bool JournalFolding::is_due() const { return length() > kLongest && std::chrono::steady_clock::now() >= next_; }

void JournalFolding::fold(const EmptyJournal& empty) {
    const auto start = std::chrono::steady_clock::now();
    const auto& patience = length() > kHuge ? kWhenHuge : kUsual;
    if (!empty(patience.with_readers)) next_ = start + patience.until_next_try;
}

}  // namespace tavro
