#include "runs/tool_records.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "base/text.h"
#include "runs/tool_fields.h"

namespace tavro {

namespace {

using Path = std::vector<std::string>;

std::optional<Json> structure_in(const Json& text) {
    auto value = text.is_string() ? parse_json(text.text()) : std::nullopt;
    return value && value->is_structured() ? std::move(value) : std::nullopt;
}

Json opened(const Json& value) { return structure_in(value).value_or(value); }

struct FoundList {
    Path path;
    std::size_t count;
    std::optional<std::string> columns = {};

    std::string described() const { return fmt::format("{} ({})", join(path, "."), count); }
};

// The length of the lists in a list of nothing else; 0 where they differ.
std::size_t width_of(const Json& rows) {
    if (!rows.is_array() || rows.empty()) return 0;
    const auto width = rows[0].size();
    return std::ranges::all_of(rows, [&](const Json& row) { return row.is_array() && row.size() == width; }) ? width
                                                                                                             : 0;
}

// Whether the list gives that many columns a name each, as a text or as an object's `name`.
bool names_columns(const Json& list, std::size_t width) {
    if (!list.is_array() || list.size() != width) return false;
    std::set<std::string> names;
    for (const auto& item : list) names.insert(text_or_empty(item.is_object() ? member(item, "name") : item));
    return names.size() == width && !names.contains("");
}

// The types of the columns may stand beside their names.
std::optional<std::string> columns_beside(const Json& object, std::size_t width) {
    constexpr std::string_view kUsual[] = {"columns", "fields", "headers", "header", "names", "column_names"};
    std::optional<std::string> found;
    for (const auto& [name, list] : object.items()) {
        if (width == 0 || !names_columns(opened(list), width)) continue;
        if (std::ranges::count(kUsual, ascii_lower(name)) > 0) return name;
        if (!found) found = name;
    }
    return found;
}

void find_lists(const Json& value, Path& path, std::vector<FoundList>& lists) {
    if (const auto inner = structure_in(value)) return find_lists(*inner, path, lists);
    if (value.is_array()) {
        const std::size_t count = std::ranges::count_if(value, &Json::is_object);
        if (count > 0) lists.push_back({path, count});
    } else if (value.is_object()) {
        std::set<std::string> passed;
        for (const auto& [name, item] : value.items()) {
            const Json rows = opened(item);
            const auto columns = columns_beside(value, width_of(rows));
            if (!columns) continue;
            path.push_back(name);
            lists.push_back({path, rows.size(), columns});
            path.pop_back();
            passed.insert({name, *columns});
        }
        for (const auto& [name, item] : value.items()) {
            if (passed.contains(name)) continue;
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
    place.columns = longest->columns;
    for (const auto& list : lists)
        if (&list != &*longest) place.others.push_back(list.described());
    return place;
}

}  // namespace tavro
