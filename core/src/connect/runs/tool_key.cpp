#include "runs/tool_key.h"

#include <algorithm>
#include <unordered_set>

#include "base/text.h"

namespace tavro {

namespace {

// What a name ends with tells how likely it names a record for good. Other columns come in between.
constexpr std::string_view kNaming[] = {"id",   "key",   "code", "number", "no",   "sku",
                                        "slug", "email", "url",  "name",   "title"};
constexpr std::string_view kChanging[] = {"at",    "date",  "time",  "updated", "modified", "amount",
                                          "count", "total", "price", "status",  "state",    "score"};

std::size_t rank_of(const ToolColumn& column) {
    if (column.name == "id") return 0;
    const auto place = [&](const auto& endings) {
        return std::ranges::find_if(endings, [&](auto ending) { return column.name.ends_with(ending); }) - endings;
    };
    if (const auto naming = place(kNaming); naming < std::ssize(kNaming)) return 1 + naming;
    return std::size(kNaming) + (place(kChanging) < std::ssize(kChanging) ? 2 : 1);
}

// A value counts as the text that the table stores. Every row needs its whole key.
bool has_value_everywhere(const ToolColumn& column, const std::vector<Json>& records) {
    return std::ranges::all_of(records, [&](const Json& record) {
        const Json& value = member(record, column.member);
        return !value.is_structured() && !value.is_null() && value != "";
    });
}

std::size_t told_apart(const std::vector<ToolColumn>& key, const std::vector<Json>& records) {
    std::unordered_set<std::string> seen;
    for (const auto& record : records) {
        Json values = Json::array();
        for (const auto& column : key) values.push_back(bare_text(member(record, column.member)));
        seen.insert(json_text(values));
    }
    return seen.size();
}

}  // namespace

std::vector<std::string> choose_key(const std::vector<ToolColumn>& columns, const std::vector<Json>& records) {
    auto candidates = columns;
    std::erase_if(candidates, [&](const ToolColumn& column) { return !has_value_everywhere(column, records); });
    std::ranges::stable_sort(candidates, {}, rank_of);
    for (const auto& column : candidates)
        if (told_apart({column}, records) == records.size()) return {column.name};

    std::vector<ToolColumn> key;
    std::vector<std::string> names;
    std::size_t apart = 1;
    for (const auto& column : candidates) {
        key.push_back(column);
        const auto now = told_apart(key, records);
        if (now == apart) {
            key.pop_back();
            continue;
        }
        apart = now;
        names.push_back(column.name);
        if (apart == records.size()) return names;
    }
    return {};
}

}  // namespace tavro
