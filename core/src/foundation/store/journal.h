#pragma once

#include <chrono>
#include <filesystem>
#include <functional>

namespace tavro {

// When a workspace's journal is folded into its file. SQLite does that by itself only in a moment without reads. While
// reads overlap there is none, and the journal would grow without end. So once it is long, new reads are held back for
// as long as those under way take.
class JournalFolding {
  public:
    // Takes how long the reads under way may take, and tells whether they ended and the journal is empty.
    using EmptyJournal = std::function<bool(std::chrono::milliseconds patience)>;

    explicit JournalFolding(const std::filesystem::path& database);

    // Whether the journal is long enough, and the last try that failed is long enough ago.
    bool is_due() const;
    void fold(const EmptyJournal& empty);

  private:
    std::uintmax_t length() const;

    const std::filesystem::path journal_;
    std::chrono::steady_clock::time_point next_ = {};
};

}  // namespace tavro
