#include "runs/list_watch.h"

#include <algorithm>

#include "runs/record_mapping.h"

namespace tavro {

namespace {

// A list that moves in each of so many readings is left to the next run.
constexpr unsigned kMostReadings = 3;

std::size_t mixed(std::size_t a, std::size_t b) { return (a ^ (b >> 29) ^ b) * 0x9E3779B97F4A7C15 + b; }

}  // namespace

void ListWatch::Signs::add(std::size_t page, std::size_t what) {
    first_page = count == 0 ? page : std::min(first_page, page);
    sum += what;
    ++count;
}

void ListWatch::read_anew() {
    const std::lock_guard lock(mutex_);
    end_overlap();
    before_ = std::exchange(reading_, {.first = next_});
    answers_.clear();
    ++readings_;
}

void ListWatch::answered(const ListPage& page) {
    const std::lock_guard lock(mutex_);
    answers_.push_back(page);
    if (!page.total) return;
    const auto [known, is_first] = reading_.totals.try_emplace(page.list, *page.total);
    if (is_first && before_ && before_->totals.contains(page.list))
        reading_.departures += std::max<std::int64_t>(before_->totals[page.list] - *page.total, 0);
    const auto before = std::exchange(known->second, *page.total);
    if (*page.total >= before) return;
    // Some services call the length of a page its total.
    if (*page.total < records_read(page.list)) {
        reading_.totals.erase(known);
    } else {
        reading_.fewer.add(reading_.pages.size());
        reading_.departures += before - *page.total;
    }
}

std::int64_t ListWatch::records_read(std::size_t list) const {
    std::int64_t count = 0;
    std::uint32_t end = next_;
    for (auto page = reading_.pages.rbegin(); page != reading_.pages.rend(); end = page++->first)
        if (page->list == list) count += end - page->first;
    return count;
}

void ListWatch::emitted(std::span<const Record> records, const std::optional<Json>& least,
                        const std::optional<Json>& greatest) {
    const std::lock_guard lock(mutex_);
    if (!answers_.empty() || reading_.pages.empty()) begin_page();
    for (const auto& [key, content] : records) {
        const auto [found, is_new] = places_.try_emplace(key);
        auto& place = found->second;
        if (!is_new && place.number >= reading_.first) {
            judge_repetition(place, content);
        } else {
            end_overlap();
            // What was edited since the last reading may have left its place.
            if (!is_new && place.content != static_cast<std::uint32_t>(content)) ++reading_.departures;
        }
        place.number = next_++;
        place.content = static_cast<std::uint32_t>(content);
    }
    if (reading_.greatest && least && cursor_greater(*reading_.greatest, *least)) reading_.is_ascending = false;
    if (greatest) keep_greater_cursor(reading_.greatest, *greatest);
}

// A script may ask for other things between the pages of its list, such as the details of each record.
void ListWatch::begin_page() {
    end_overlap();
    const auto no_position = std::hash<std::string>()("");
    if (std::ranges::any_of(answers_, [&](const auto& answer) { return answer.position != no_position; }))
        std::erase_if(answers_, [&](const auto& answer) { return answer.position == no_position; });
    Page page{.first = next_, .list = 0, .position = 0, .is_joined = false, .cursor_before = reading_.greatest};
    const auto differs = [&](auto member) {
        return std::ranges::any_of(answers_, [&](const auto& answer) { return answer.*member != answers_[0].*member; });
    };
    if (!answers_.empty() && !differs(&ListPage::list)) {
        page.list = answers_[0].list;
        page.position = answers_[0].position;
        page.is_joined = differs(&ListPage::position);
    }
    reading_.pages.push_back(std::move(page));
    answers_.clear();
    overlap_ = {.is_open = true};
}

std::size_t ListWatch::page_of(std::uint32_t number) const {
    const auto& pages = reading_.pages;
    return std::ranges::upper_bound(pages, number, {}, &Page::first) - pages.begin() - 1;
}

void ListWatch::judge_repetition(const Place& earlier, std::size_t content) {
    const auto number = page_of(earlier.number);
    const auto &before = reading_.pages[number], &page = reading_.pages.back();
    const bool is_same = earlier.content == static_cast<std::uint32_t>(content);
    const bool is_one_answer = &before == &page && !page.is_joined;
    if (is_one_answer || page.list == 0 || before.list != page.list ||
        (&before != &page && before.position == page.position)) {
        if (is_one_answer && page.list != 0) (is_same ? repeats_records_ : repeats_keys_) = true;
        if (!is_same) ++reading_.same_key;
        return;
    }
    if (is_same && overlap_.is_open && (overlap_.count == 0 || earlier.number == overlap_.first + overlap_.count)) {
        if (overlap_.count++ == 0) overlap_.first = earlier.number;
        return;
    }
    end_overlap();
    if (is_same) {
        reading_.twice.add(number);
    } else {
        reading_.changed.add(number, mixed(earlier.content, content));
        ++reading_.departures;
    }
}

// Records that joined ahead push the end of a page to the next one. That takes the last records of a page, in their
// order, and not all of them.
void ListWatch::end_overlap() {
    const auto [was_open, first, count] = std::exchange(overlap_, {});
    if (!was_open || count == 0) return;
    const auto number = page_of(first);
    if (first + count == reading_.pages.back().first && first > reading_.pages[number].first) {
        reading_.is_shifted = true;
    } else {
        reading_.twice.add(number);
    }
}

// Different records that share a key in the same way in two readings do so for good. Nothing moved between them.
bool ListWatch::has_shared_keys() const {
    return repeats_keys_ || (before_ && before_->changed.sum == reading_.changed.sum);
}

// A record slips from the start of a page to the end of the one before it. To slip once more, before the next reading
// comes to it, nearly a whole page of records would have to leave their places ahead of it.
bool ListWatch::fills_gaps() const {
    if (!before_) return false;
    std::int64_t departures = 0, page_size = 0;
    for (const auto* reading : {&*before_, &reading_}) {
        const auto& pages = reading->pages;
        if (reading->twice.count > 0 || reading->is_shifted) return false;
        const auto is_other = [&](const Page& page) { return page.is_joined || page.list != pages[0].list; };
        if (std::ranges::any_of(pages, is_other)) return false;
        for (std::size_t i = 1; i < pages.size(); ++i)
            page_size = std::max<std::int64_t>(page_size, pages[i].first - pages[i - 1].first);
        departures += reading->departures;
    }
    // Each departure can have hidden one more, of a record that slipped away itself.
    return 2 * departures + 1 < page_size;
}

std::vector<ListWatch::Signs> ListWatch::signs_of_skipping() {
    end_overlap();
    if (fills_gaps()) return {};
    std::vector<Signs> found;
    if (reading_.twice.count > 0 && !repeats_records_) found.push_back(reading_.twice);
    if (reading_.changed.count > 0 && !has_shared_keys()) found.push_back(reading_.changed);
    if (reading_.fewer.count > 0) found.push_back(reading_.fewer);
    return found;
}

Standing ListWatch::standing() {
    const std::lock_guard lock(mutex_);
    if (!signs_of_skipping().empty()) return Standing::skipped;
    return reading_.is_shifted ? Standing::shifted : Standing::still;
}

// Whether something can have changed between two of its records.
bool ListWatch::was_read_in_parts() const {
    const auto& pages = reading_.pages;
    return pages.size() > 1 || (!pages.empty() && pages[0].is_joined);
}

// By page numbers or offsets, a record that is deleted meanwhile hides another one. A total tells of it.
bool ListWatch::may_hide_records() const {
    std::unordered_map<std::size_t, std::size_t> pages;
    return std::ranges::any_of(reading_.pages, [&](const Page& page) {
        return page.list != 0 && !reading_.totals.contains(page.list) && (page.is_joined || ++pages[page.list] > 1);
    });
}

bool ListWatch::end_reading(std::int64_t missing, bool for_good) {
    const std::lock_guard lock(mutex_);
    const auto missing_before = std::exchange(missing_, missing);
    if (readings_ == kMostReadings) return false;
    if (!signs_of_skipping().empty()) return true;
    // A second reading finds what the first one passed over. Where it found something, there may be more.
    if (readings_ > 1) return missing > 0 && missing < missing_before;
    return (missing > 0 && was_read_in_parts()) || (for_good && may_hide_records());
}

std::optional<Json> ListWatch::surely_read() {
    const std::lock_guard lock(mutex_);
    const auto signs = signs_of_skipping();
    if (signs.empty() || !reading_.is_ascending) return std::nullopt;
    const auto page = std::ranges::min(signs, {}, &Signs::first_page).first_page;
    return page < reading_.pages.size() ? reading_.pages[page].cursor_before : reading_.greatest;
}

std::size_t ListWatch::same_key() {
    const std::lock_guard lock(mutex_);
    return reading_.same_key + (has_shared_keys() ? reading_.changed.count : 0);
}

bool ListWatch::written(std::size_t key) {
    const std::lock_guard lock(mutex_);
    auto& place = places_[key];
    if (place.is_written) return false;
    place.is_written = 1;
    return true;
}

}  // namespace tavro
