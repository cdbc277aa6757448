#pragma once

#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>

#include "base/growing_pause.h"

namespace tavro {

// When a workspace's journal is folded into its file. SQLite does that by itself only in a moment without reads. While
// reads overlap there is none, and the journal would grow without end. So once it is long, new writes are held back
// until those who read are done.
class JournalFolding {
  public:
    // Takes how long that may last, and tells whether the journal is empty.
    using EmptyJournal = std::function<bool(std::chrono::milliseconds patience)>;

    explicit JournalFolding(const std::filesystem::path& database);

    // Whether the journal is long enough, or somebody asked, and the last try that failed is long enough ago.
    bool is_due() const;
    void fold(const EmptyJournal& empty);
    // Has it folded however short it is.
    void ask() { asked_ = true; }

  private:
    std::uintmax_t length() const;

    const std::filesystem::path journal_;
    std::atomic<bool> asked_ = false;
    GrowingPause patience_;
    std::chrono::steady_clock::time_point next_ = {};
};

}  // namespace tavro
