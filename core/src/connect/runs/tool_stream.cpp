#include "runs/tool_stream.h"

#include <algorithm>
#include <set>

#include "base/error.h"
#include "embedded/tool_stream_code.h"
#include "runs/tool_key.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestColumnName = 41;
// A table has no more than SQLite's 2,000 columns, so deriving further ones would only take time.
constexpr std::size_t kMostColumns = 2000;
// As many as a run may read: the tools choose the size of their pages, which is often small.
constexpr int kMostPages = 1000;

std::vector<ToolColumn> columns_of(const std::vector<Json>& records) {
    std::vector<ToolColumn> columns;
    std::set<std::string> members, names;
    for (const auto& record : records) {
        for (const auto& [member, value] : record.items()) {
            if (value.is_null() || value.is_structured() || member.empty() || !members.insert(member).second) continue;
            const auto is_free = [&](const std::string& name) { return !names.contains(name); };
            columns.push_back({free_name(member, kLongestColumnName, is_free), member});
            names.insert(columns.back().name);
            if (columns.size() > kMostColumns) throw Error("the records have more fields than a table can hold");
        }
    }
    return columns;
}

}  // namespace

std::string tool_stream_code(JsonView tool, const RecordsPlace& place) {
    Json arguments = Json::object();
    for (const auto& [name, schema] : tool["inputSchema"].object("properties").items())
        arguments[name] = member(schema, "default");
    const std::pair<std::string_view, Json> values[] = {
        {"$PATH", or_null(place.path)}, {"$ARGUMENTS", std::move(arguments)}, {"$TOOL", tool.text("name")}};
    std::string code;
    std::string_view rest = embedded::tool_stream_code;
    for (const auto& [mark, value] : values) {
        const auto at = rest.find(mark);
        code.append(rest.substr(0, at)).append(json_text(value));
        rest.remove_prefix(at + mark.size());
    }
    return code.append(rest);
}

Json tool_stream(const ToolNames& names, const std::string& code, const std::vector<Json>& records) {
    const auto columns = columns_of(records);
    if (columns.empty()) throw Error("the records have no simple fields (text, number, true/false) to bring in");
    const auto key = choose_key(columns, records);
    if (key.empty()) throw Error("the records have no fields that tell them apart");
    Json mapping;
    for (const auto& [name, member] : columns) mapping[name] = member;
    return {{"name", names.stream},          {"target_table", names.table}, {"key_columns", key},
            {"mapping", std::move(mapping)}, {"max_pages", kMostPages},     {"code", code}};
}

}  // namespace tavro
