#include "runs/tool_records.h"

#include <algorithm>

namespace tavro {

namespace {

using Path = std::vector<std::string>;

std::optional<Json> structure_in(const Json& text) {
    auto value = text.is_string() ? parse_json(text.text()) : std::nullopt;
    return value && value->is_structured() ? std::move(value) : std::nullopt;
}

void find_longest(const Json& value, Path& path, std::optional<RecordsPlace>& longest) {
    if (const auto inner = structure_in(value)) return find_longest(*inner, path, longest);
    if (value.is_array()) {
        const std::size_t count = std::ranges::count_if(value, &Json::is_object);
        if (count > (longest ? longest->count : 0)) longest = {path, count};
    } else if (value.is_object()) {
        for (const auto& [name, item] : value.items()) {
            path.push_back(name);
            find_longest(item, path, longest);
            path.pop_back();
        }
    }
}

// Some servers send a list as one text for each record. The first of them then passes for the structured result.
bool has_a_record_in_each_text(const McpToolAnswer& answer) {
    if (answer.content.size() < 2) return false;
    const auto record = [](const Json& item) { return structure_in(member(item, "text")).value_or(nullptr); };
    return record(answer.content[0]) == answer.structured &&
           std::ranges::all_of(answer.content, [&](const Json& item) { return record(item).is_object(); });
}

}  // namespace

std::optional<RecordsPlace> find_records(const McpToolAnswer& answer) {
    if (has_a_record_in_each_text(answer)) return RecordsPlace{std::nullopt, answer.content.size()};
    std::optional<RecordsPlace> longest;
    Path path;
    find_longest(answer.structured, path, longest);
    return longest;
}

}  // namespace tavro
