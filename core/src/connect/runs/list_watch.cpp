#include "runs/list_watch.h"

#include <algorithm>

#include "runs/record_mapping.h"

namespace tavro {

namespace {

// A list that moves in each of so many readings is left to the next run.
constexpr unsigned kMostReadings = 3;
constexpr std::size_t kMostKept = 4 << 20;  // of the texts of rows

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
    rows_.clear();
    rows_size_ = 0;
    pair_.reset();
    ++readings_;
}

void ListWatch::answered(const ListPage& page) {
    const std::lock_guard lock(mutex_);
    answers_.push_back({page.list, page.position});
    for (const auto element : page.elements) reading_.elements.push_back(mixed(page.list, element));
    if (page.total) compare_total(page.list, *page.total);
}

void ListWatch::compare_total(std::size_t list, std::int64_t value) {
    const auto read = records_read(list);
    const auto [found, is_first] = reading_.totals.try_emplace(list, Total{value, read});
    auto& total = found->second;
    if (!total) return;
    if (is_first) {
        if (const auto* before = before_ ? total_of(*before_, list) : nullptr)
            reading_.departures += std::max<std::int64_t>(before->value - value, 0);
        return;
    }
    const auto before = *total;
    total = Total{value, read, before.is_steady && value == before.value};
    if (value >= before.value) return;
    // Some services call the length of a page its total, and others what is left of the list.
    if (value < read || before.value - value == read - before.read) {
        total.reset();
    } else {
        reading_.fewer.add(reading_.pages.size(), mixed(before.value, value));
        reading_.departures += before.value - value;
    }
}

const ListWatch::Total* ListWatch::total_of(const Reading& reading, std::size_t list) {
    const auto found = reading.totals.find(list);
    return found != reading.totals.end() && found->second ? &*found->second : nullptr;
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
    for (const auto& record : records) {
        const auto content = record.content;
        const auto [found, is_new] = places_.try_emplace(record.key);
        auto& place = found->second;
        if (!is_new && place.number >= reading_.first) {
            ++reading_.repetitions;
            if (place.content != static_cast<std::uint32_t>(content)) keep_pair(record);
            judge_repetition(place, content);
        } else {
            end_overlap();
            keep_row(record);
            if (is_new) ++reading_.found;
            if (reading_.past_end.count > 0) reading_.twice = std::exchange(reading_.past_end, {});
            // What was edited since the last reading may have left its place.
            if (!is_new && place.content != static_cast<std::uint32_t>(content)) ++reading_.departures;
        }
        place.number = next_++;
        place.content = static_cast<std::uint32_t>(content);
    }
    if (reading_.greatest && least && cursor_greater(*reading_.greatest, *least)) reading_.is_ascending = false;
    if (greatest) keep_greater_cursor(reading_.greatest, *greatest);
}

void ListWatch::keep_row(const Record& record) {
    if (!record.row || rows_size_ > kMostKept) return;
    const auto& text = rows_[record.key] = json_text(*record.row);
    rows_size_ += text.size();
}

void ListWatch::keep_pair(const Record& record) {
    if (const auto earlier = rows_.find(record.key); !pair_ && earlier != rows_.end())
        pair_ = {earlier->second, json_text(*record.row)};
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
        if (is_same) return;
        if (is_one_answer && page.list != 0) repeats_keys_ = true;
        ++reading_.same_key;
        return;
    }
    if (is_same && overlap_.is_open && (overlap_.count == 0 || earlier.number == overlap_.first + overlap_.count)) {
        if (overlap_.count++ == 0) overlap_.first = earlier.number;
        return;
    }
    end_overlap();
    if (is_same) {
        reading_.twice.add(number, content);
    } else {
        auto& changed = reading_.changed;
        changed.add(number, mixed(earlier.content, content));
        ++reading_.departures;
        if (before_ && changed.count == before_->changed.count) repeats_keys_ |= changed.sum == before_->changed.sum;
    }
}

// Records that joined ahead push the end of a page to the next one. That takes the last records of a page, in their
// order, and not all of them: many services give the last page to whoever asks for a later one. Others put the same
// records first on every page.
void ListWatch::end_overlap() {
    const auto [was_open, first, count] = std::exchange(overlap_, {});
    if (!was_open || count == 0) return;
    const auto number = page_of(first);
    const bool begins_page = first == reading_.pages[number].first;
    if (first + count == reading_.pages.back().first) {
        if (begins_page)
            reading_.past_end.add(number);
        else
            reading_.is_shifted = true;
    } else if (!begins_page || number + 2 != reading_.pages.size()) {
        reading_.twice.add(number);
    }
}

bool ListWatch::is_one_list(const Reading& reading) {
    return std::ranges::all_of(reading.pages,
                               [&](const Page& page) { return page.list != 0 && page.list == reading.pages[0].list; });
}

// How many records the list has by its own total and did not give. Absent unless the total stayed the same.
std::optional<std::int64_t> ListWatch::records_left_out() const {
    if (reading_.pages.empty() || !is_one_list(reading_)) return std::nullopt;
    const auto* total = total_of(reading_, reading_.pages[0].list);
    if (!total || !total->is_steady) return std::nullopt;
    return total->value - (next_ - reading_.first - reading_.repetitions);
}

// Where the list itself repeats nothing, the script does, such as one that takes the customers out of orders.
std::size_t ListWatch::repeated_records() const {
    if (reading_.twice.count == 0) return 0;
    auto elements = reading_.elements;
    std::ranges::sort(elements);
    const bool repeats = elements.empty() || std::ranges::adjacent_find(elements) != elements.end();
    return repeats ? reading_.twice.count : 0;
}

// A record slips from the start of a page to the end of the one before it. To slip once more, before the next reading
// comes to it, nearly a whole page of records would have to leave their places ahead of it.
bool ListWatch::fills_gaps() const {
    if (!before_) return false;
    std::int64_t departures = 0, page_size = 0;
    for (const auto* reading : {&*before_, &reading_}) {
        const auto& pages = reading->pages;
        if (reading->twice.count > 0 || reading->is_shifted || !is_one_list(*reading)) return false;
        if (std::ranges::any_of(pages, &Page::is_joined)) return false;
        for (std::size_t i = 1; i < pages.size(); ++i)
            page_size = std::max<std::int64_t>(page_size, pages[i].first - pages[i - 1].first);
        departures += reading->departures;
    }
    // Each departure can have hidden one more, of a record that slipped away itself.
    return 2 * departures + 1 < page_size;
}

std::vector<ListWatch::Signs> ListWatch::signs_of_skipping() {
    end_overlap();
    const auto left_out = records_left_out();
    if (left_out == 0 || fills_gaps()) return {};
    std::vector<Signs> found;
    if (reading_.past_end.count > 0 && left_out > 0) found.push_back(reading_.past_end);
    if (repeated_records() > 0) found.push_back(reading_.twice);
    if (reading_.changed.count > 0 && !repeats_keys_) found.push_back(reading_.changed);
    // A total that goes down in the same way in two readings is an estimate.
    if (reading_.fewer.count > 0 && !(before_ && before_->fewer.sum == reading_.fewer.sum))
        found.push_back(reading_.fewer);
    return found;
}

std::optional<std::size_t> ListWatch::signs_of_change() {
    const std::lock_guard lock(mutex_);
    const auto signs = signs_of_skipping();
    if (signs.empty()) return std::nullopt;
    std::size_t sum = 0;
    for (const auto& sign : signs) sum += sign.sum;
    return sum;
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
        return page.list != 0 && !total_of(reading_, page.list) && (page.is_joined || ++pages[page.list] > 1);
    });
}

// The last reading brought nothing new, and what it brought again had not changed.
bool ListWatch::is_at_rest() const { return before_ && reading_.found == 0 && reading_.departures == 0; }

bool ListWatch::end_reading(std::int64_t missing, bool moves_on) {
    const std::lock_guard lock(mutex_);
    if (readings_ == kMostReadings || is_at_rest() || records_left_out() == 0) return false;
    // Where keys repeat, a second reading also tells whether records moved.
    if ((moves_on || reading_.changed.count > 0) && !signs_of_skipping().empty()) return true;
    // A second reading finds what the first one passed over. Where it found something, there may be more.
    if (readings_ > 1) return reading_.found > 0 && (moves_on || missing > 0);
    return (missing > 0 && was_read_in_parts()) || (moves_on && may_hide_records());
}

bool ListWatch::shows_what_is_gone() {
    const std::lock_guard lock(mutex_);
    return readings_ > 1 || !was_read_in_parts() || records_left_out() == 0;
}

std::size_t ListWatch::may_have_left_out() {
    const std::lock_guard lock(mutex_);
    end_overlap();
    return records_left_out() == 0 ? 0 : repeated_records();
}

std::optional<Json> ListWatch::surely_read() {
    const std::lock_guard lock(mutex_);
    const auto signs = signs_of_skipping();
    if (signs.empty() || !reading_.is_ascending) return std::nullopt;
    const auto page = std::ranges::min(signs, {}, &Signs::first_page).first_page;
    return page < reading_.pages.size() ? reading_.pages[page].cursor_before : reading_.greatest;
}

std::optional<Json> ListWatch::greatest_cursor() {
    const std::lock_guard lock(mutex_);
    return reading_.greatest;
}

std::size_t ListWatch::same_key() {
    const std::lock_guard lock(mutex_);
    return reading_.same_key + (repeats_keys_ ? reading_.changed.count : 0);
}

std::optional<ListWatch::Pair> ListWatch::pair_of_same_key() {
    const std::lock_guard lock(mutex_);
    return pair_;
}

bool ListWatch::written(std::size_t key) {
    const std::lock_guard lock(mutex_);
    auto& place = places_[key];
    if (place.is_written) return false;
    place.is_written = 1;
    return true;
}

}  // namespace tavro
