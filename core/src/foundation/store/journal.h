#pragma once

#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>

namespace tavro {

// When a workspace's journal is folded into its file. SQLite does that by itself only in a moment without reads. While
// reads overlap there is none, and the journal would grow without end. So once it is long, new writes are held back
// for a moment in which those who read may end. The longer it has become, the longer that moment is.
class JournalFolding {
  public:
    // Takes how long writes may be held back, and tells whether the journal is empty.
    using EmptyJournal = std::function<bool(std::chrono::milliseconds patience)>;

    explicit JournalFolding(const std::filesystem::path& database);

    // Whether the journal is long enough, or somebody asked. After a failed try, some time must have passed, or the
    // journal have become worth a longer wait.
    bool is_due() const;
    void fold(const EmptyJournal& empty);
    // Has it folded however short it is.
    void ask() { asked_ = true; }

    std::uintmax_t length() const;

  private:
    std::chrono::milliseconds patience() const;

    const std::filesystem::path journal_;
    std::atomic<bool> asked_ = false;
    std::chrono::steady_clock::time_point next_ = {};
    std::chrono::milliseconds failed_{0};  // the patience of the last try, if it failed
};

}  // namespace tavro
