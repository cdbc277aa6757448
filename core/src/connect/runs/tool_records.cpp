#include "runs/tool_records.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "runs/tool_fields.h"

namespace tavro {

namespace {

using Path = std::vector<std::string>;

std::optional<Json> structure_in(const Json& text) {
    auto value = text.is_string() ? parse_json(text.text()) : std::nullopt;
    return value && value->is_structured() ? std::move(value) : std::nullopt;
}

struct FoundList {
    Path path;
    std::size_t count;

    std::string described() const { return fmt::format("{} ({})", join(path, "."), count); }
};

void find_lists(const Json& value, Path& path, std::vector<FoundList>& lists) {
    if (const auto inner = structure_in(value)) return find_lists(*inner, path, lists);
    if (value.is_array()) {
        const std::size_t count = std::ranges::count_if(value, &Json::is_object);
        if (count > 0) lists.push_back({path, count});
    } else if (value.is_object()) {
        for (const auto& [name, item] : value.items()) {
            path.push_back(name);
            find_lists(item, path, lists);
            path.pop_back();
        }
    }
}

// Whether an object is one of the things that the tool lists, and not what stands around their list. A lone order also
// holds a list, of its lines.
bool is_one_record(std::string_view tool, const Json& object, const std::vector<FoundList>& lists) {
    constexpr std::string_view kAnyList[] = {"items",     "results", "result",  "data",   "records", "rows",
                                             "entries",   "list",    "values",  "nodes",  "edges",   "elements",
                                             "documents", "hits",    "content", "objects"};
    const auto holds_records = [&](const std::string& name) {
        return std::ranges::count(kAnyList, ascii_lower(name)) > 0 || is_named_in(tool, name);
    };
    for (const auto& list : lists)
        if (std::ranges::any_of(list.path, holds_records)) return false;
    for (const auto& [name, value] : object.items())
        if (!value.is_structured() && numbers_records_of(tool, name)) return true;
    return false;
}

// Some servers send a list as one text for each record. The first of them then passes for the structured result.
bool has_a_record_in_each_text(std::string_view tool, const McpToolAnswer& answer,
                               const std::vector<FoundList>& lists) {
    const auto record = [](const Json& item) { return structure_in(member(item, "text")).value_or(nullptr); };
    if (answer.content.empty() || record(answer.content[0]) != answer.structured) return false;
    return std::ranges::all_of(answer.content, [&](const Json& item) { return record(item).is_object(); }) &&
           (answer.content.size() > 1 || is_one_record(tool, answer.structured, lists));
}

}  // namespace

std::optional<RecordsPlace> find_records(std::string_view tool, const McpToolAnswer& answer) {
    std::vector<FoundList> lists;
    Path path;
    find_lists(answer.structured, path, lists);
    RecordsPlace place;
    if (has_a_record_in_each_text(tool, answer, lists)) return place;
    const auto longest = std::ranges::max_element(lists, {}, &FoundList::count);
    if (longest == lists.end()) return std::nullopt;
    place.path = longest->path;
    for (const auto& list : lists)
        if (&list != &*longest) place.others.push_back(list.described());
    return place;
}

}  // namespace tavro
