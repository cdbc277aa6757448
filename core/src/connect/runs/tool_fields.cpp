#include "runs/tool_fields.h"

#include <re2/re2.h>

#include <algorithm>
#include <iterator>

#include "base/text.h"
#include "runs/tool_names.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestColumnName = 41;

// What a name ends with tells how likely it names a record for good. The first ones are numbers and the like, which
// nobody else chooses.
constexpr std::string_view kNaming[] = {"id",  "uuid", "guid",  "key", "code", "number", "no",
                                        "sku", "slug", "email", "url", "name", "title"};
constexpr std::size_t kNumbering = 9, kIds = 3;  // of them
constexpr std::string_view kChanging[] = {"at",    "date",  "time",  "updated", "modified", "amount",
                                          "count", "total", "price", "status",  "state",    "score"};

// orderID, order-id and "Order ID" are the words order and id.
std::vector<std::string> words_in(std::string_view name) {
    static const RE2 pattern("([A-Z]?[a-z]+|[A-Z]+|[0-9]+)");
    re2::StringPiece rest(name.data(), name.size());
    std::vector<std::string> words;
    for (std::string word; RE2::FindAndConsume(&rest, pattern, &word);) words.push_back(ascii_lower(word));
    return words;
}

// One company is listed by list_companies.
bool is_listed_as(const std::string& word, const std::vector<std::string>& tool) {
    const auto stem = std::string_view(word).substr(0, word.size() > 3 ? word.size() - 1 : word.size());
    return std::ranges::any_of(tool, [&](const auto& listed) { return listed.starts_with(stem); });
}

// Whether nothing but the tool's own subject stands before the last word: customer_id tells of no order.
bool is_own(const std::vector<std::string>& words, std::string_view tool) {
    const auto subject = words_in(tool);
    return std::all_of(words.begin(), words.end() - 1, [&](const auto& word) { return is_listed_as(word, subject); });
}

std::size_t place_among(std::span<const std::string_view> endings, const std::vector<std::string>& words) {
    return words.empty() ? endings.size() : std::ranges::find(endings, words.back()) - endings.begin();
}

std::size_t value_hash(const Json& value) {
    const bool is_value = !value.is_structured() && !value.is_null() && value != "";
    // A value counts as the text that the table stores.
    return is_value ? std::hash<std::string>()(bare_text(value)) | 1 : 0;
}

}  // namespace

bool numbers_records_of(std::string_view tool, std::string_view field) {
    const auto words = words_in(field);
    // A code or a number alone may be that of the answer or its page.
    return place_among(kNaming, words) < (words.size() > 1 ? kNumbering : kIds) && is_own(words, tool);
}

bool is_named_in(std::string_view tool, std::string_view name) {
    const auto words = words_in(name), subject = words_in(tool);
    return !words.empty() && std::ranges::all_of(words, [&](const auto& word) { return is_listed_as(word, subject); });
}

ToolFields::ToolFields(std::string tool, const std::vector<ToolColumn>& stored)
    : tool_(std::move(tool)), stored_(stored.size()) {
    for (const auto& column : stored) add_column(column);
}

void ToolFields::add(std::span<const std::string> page) {
    std::vector<std::size_t> hashes;
    for (const auto& text : page) {
        const auto hash = std::hash<std::string>()(text);
        const auto record = earlier_.contains(hash) ? std::nullopt : parse_json(text);
        if (!record || !record->is_object()) continue;
        hashes.push_back(hash);
        auto& values = records_.emplace_back(columns_.size());
        for (const auto& [member, value] : record->items()) {
            if (!value.is_null()) (value.is_structured() ? structured_ : simple_).insert(member);
            if (value.is_structured() || member.empty()) continue;
            const auto place = place_of(member);
            if (place < seen_.size()) seen_[place].add(value);
            if (place >= values.size()) values.resize(std::min(place + 1, columns_.size()));
            if (place < values.size()) values[place] = value_hash(value);
        }
    }
    earlier_.insert(hashes.begin(), hashes.end());
}

std::vector<ToolColumn> ToolFields::columns() const {
    auto columns = columns_;
    for (std::size_t place = 0; place < columns.size(); ++place) {
        auto& [name, member, type] = columns[place];
        if (follows_values(type)) type = structured_.contains(member) ? "text" : seen_[place].type().value_or(type);
    }
    const auto is_structured = [&](const ToolColumn& column) {
        return structured_.contains(column.member) && !simple_.contains(column.member);
    };
    columns.erase(std::remove_if(columns.begin() + stored_, columns.end(), is_structured), columns.end());
    return columns;
}

std::size_t ToolFields::place_of(const std::string& member) {
    if (const auto found = places_.find(member); found != places_.end()) return found->second;
    if (columns_.size() >= kMostToolColumns) return columns_.size();
    const auto is_free = [&](const std::string& name) { return !names_.contains(name); };
    return add_column({free_name(member, kLongestColumnName, is_free), member});
}

std::size_t ToolFields::add_column(ToolColumn column) {
    names_.insert(column.name);
    places_.emplace(column.member, columns_.size());
    columns_.push_back(std::move(column));
    seen_.emplace_back();
    return columns_.size() - 1;
}

bool ToolFields::is_filled(std::size_t place) const {
    return std::ranges::all_of(records_,
                               [&](const auto& values) { return place < values.size() && values[place] != 0; });
}

std::size_t ToolFields::count_apart(const Places& key) const {
    std::unordered_set<std::size_t> seen;
    for (const auto& values : records_) {
        std::size_t hash = 0;
        for (const auto place : key) hash = (hash ^ (hash >> 29) ^ values[place]) * 0x9E3779B97F4A7C15;
        seen.insert(hash);
    }
    return seen.size();
}

std::size_t ToolFields::rank_of(std::size_t place) const {
    constexpr auto kNames = std::size(kNaming);
    const auto words = words_in(columns_[place].member);
    if (const auto naming = place_among(kNaming, words); naming < kNames)
        return is_own(words, tool_) ? 2 * naming + (words.size() > 1) : 2 * kNames + naming;
    return 3 * kNames + (place_among(kChanging, words) < std::size(kChanging));
}

bool ToolFields::are_told_apart_by(const std::vector<std::string>& key) const {
    Places places;
    for (const auto& name : key) {
        const auto found = std::ranges::find(columns_, name, &ToolColumn::name);
        places.push_back(found - columns_.begin());
        if (found == columns_.end() || !is_filled(places.back())) return false;
    }
    return !key.empty() && count_apart(places) == records_.size();
}

std::vector<std::string> ToolFields::choose_key() const {
    Places candidates;
    for (std::size_t place = 0; place < columns_.size(); ++place)
        if (is_filled(place)) candidates.push_back(place);
    std::ranges::stable_sort(candidates, {}, [&](auto place) { return rank_of(place); });
    for (const auto place : candidates)
        if (count_apart({place}) == records_.size()) return {columns_[place].name};

    Places key;
    std::vector<std::string> names;
    for (std::size_t apart = 1; const auto place : candidates) {
        key.push_back(place);
        const auto now = count_apart(key);
        if (now == apart) {
            key.pop_back();
            continue;
        }
        apart = now;
        names.push_back(columns_[place].name);
        if (apart == records_.size()) return names;
    }
    return {};
}

}  // namespace tavro
