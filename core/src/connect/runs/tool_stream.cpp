#include "runs/tool_stream.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>
#include <unordered_set>

#include "base/error.h"
#include "remote_mcp/server_connector.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestStreamName = 30, kLongestName = 41, kRecordsForColumns = 20;
// A table has no more than SQLite's 2,000 columns, so deriving further ones would only take time.
constexpr std::size_t kMostColumns = 2000;

constexpr std::string_view kCode = R"js(function run(ctx) {{
  var cursor = null, pages = 0;
  while (pages++ < 100) {{
    var r = ctx.mcp.call({tool}, cursor ? {{cursor: cursor}} : {{}});
    if (r.isError) throw new Error('the tool answered an error');
    var s = r.structured;
    var rows = Array.isArray(s) ? s : ((s && {path}) || []);
    ctx.emit(rows);
    cursor = s && (s.nextCursor || s.next_cursor);
    if (!cursor) break;
  }}
}}
)js";

[[noreturn]] void leave_to_agent(std::string_view reason) {
    throw Error(fmt::format("{}: ask your agent to write a stream for it", reason));
}

struct Records {
    const Json* list = nullptr;
    std::string path = "null";  // the JavaScript that finds them in a result `s` which is no list itself
};

Records first_list_in(const Json& result) {
    if (result.is_array()) return {&result};
    if (!result.is_object()) return {};
    for (const auto& [name, value] : result.items())
        if (value.is_array()) return {&value, fmt::format("s[{}]", json_text(name))};
    return {};
}

struct Column {
    std::string name, member;
};

bool is_simple(const Json& value) { return value.is_boolean() || value.is_number() || value.is_string(); }

// A mapping reads a dot as a step into the record, so it would never find such a member.
bool can_be_mapped(const std::string& member) { return !member.empty() && member.find('.') == member.npos; }

std::vector<Column> columns_of(const Json& records) {
    std::vector<Column> columns;
    std::set<std::string> taken;
    for (std::size_t i = 0; i < std::min(records.size(), kRecordsForColumns); ++i) {
        if (!records[i].is_object()) continue;
        for (const auto& [member, value] : records[i].items()) {
            if (!is_simple(value) || !can_be_mapped(member)) continue;
            auto name = identifier_from_text(member, kLongestName);
            if (taken.insert(name).second) columns.push_back({std::move(name), member});
            if (columns.size() > kMostColumns) leave_to_agent("the records have more fields than a table can hold");
        }
    }
    return columns;
}

// Values are compared as the texts that the table stores.
bool tells_apart(const Column& column, const Json& records) {
    std::unordered_set<std::string> seen;
    return std::ranges::all_of(records, [&](const Json& record) {
        const Json& value = member(record, column.member);
        return !record.is_object() || (is_simple(value) && value != "" && seen.insert(bare_text(value)).second);
    });
}

std::string key_among(std::vector<Column> columns, const Json& records) {
    if (std::ranges::count(columns, "id", &Column::name) > 0) return "id";
    std::ranges::stable_partition(columns,
                                  [](const Column& column) { return column.name.find("id") != std::string::npos; });
    for (const auto& column : columns)
        if (tells_apart(column, records)) return column.name;
    leave_to_agent("the records have no field that tells them apart");
}

}  // namespace

Json stream_for_tool(std::string_view connector, const std::string& tool, const Json& sample) {
    const auto [records, path] = first_list_in(sample);
    if (!records || records->empty())
        leave_to_agent("this tool's result has no list of records to bring in (or the list is empty)");
    const auto columns = columns_of(*records);
    if (columns.empty()) leave_to_agent("the records have no simple fields (text, number, true/false) to bring in");

    Json mapping;
    for (const auto& column : columns) mapping[column.name] = column.member;
    const auto name = identifier_from_text(tool, kLongestStreamName);
    return {{"name", name},
            {"target_table", identifier_from_text(fmt::format("{}_{}", connector, name), kLongestName)},
            {"key_columns", {key_among(columns, *records)}},
            {"mapping", std::move(mapping)},
            {"code", fmt::format(kCode, fmt::arg("tool", json_text(tool)), fmt::arg("path", path))}};
}

}  // namespace tavro
