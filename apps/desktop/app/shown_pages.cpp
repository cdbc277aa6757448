/*
 * Opens web addresses through pages on the disk and keeps these in a list under a mutex, oldest
 * first, until they are a minute old or the application ends.
 */
#include "app/shown_pages.h"

namespace tavro::desktop {

namespace {

constexpr auto kTimeToRead = std::chrono::minutes(1);

}  // namespace

bool ShownPages::show(const std::string& address) {
    const auto page = std::make_shared<const BrowserPage>(address);
    {
        // Released before the opener runs, so a slow opener does not hold up remove_all.
        const std::lock_guard lock(mutex_);
        pages_.push_back({page, std::chrono::steady_clock::now()});
    }
    return platform_.open_page(*page);
}

void ShownPages::remove_read() {
    const std::lock_guard lock(mutex_);
    // New pages go to the back, so the loop can stop at the first one that is young enough.
    const auto oldest_kept = std::chrono::steady_clock::now() - kTimeToRead;
    while (!pages_.empty() && pages_.front().since < oldest_kept) pages_.pop_front();
}

void ShownPages::remove_all() {
    const std::lock_guard lock(mutex_);
    // Removed by name instead of by dropping the pointers, because a show that still waits for its
    // opener holds one too.
    for (const auto& shown : pages_) shown.page->remove();
}

}  // namespace tavro::desktop
