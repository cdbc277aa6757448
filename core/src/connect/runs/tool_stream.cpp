#include "runs/tool_stream.h"

#include "base/error.h"
#include "catalog/tables.h"
#include "embedded/tool_stream_code.h"

namespace tavro {

namespace {

// As many as a run may read: the tools choose the size of their pages, which is often small.
constexpr int kMostPages = 1000;

}  // namespace

std::string tool_stream_code(JsonView tool, const RecordsPlace& place) {
    Json arguments = Json::object();
    for (const auto& [name, schema] : tool["inputSchema"].object("properties").items())
        arguments[name] = member(schema, "default");
    const std::pair<std::string_view, Json> values[] = {{"$PATH", or_null(place.path)},
                                                        {"$COLUMNS", or_null(place.columns)},
                                                        {"$ARGUMENTS", std::move(arguments)},
                                                        {"$TOOL", tool.text("name")}};
    std::string code;
    std::string_view rest = embedded::tool_stream_code;
    for (const auto& [mark, value] : values) {
        const auto at = rest.find(mark);
        code.append(rest.substr(0, at)).append(json_text(value));
        rest.remove_prefix(at + mark.size());
    }
    return code.append(rest);
}

Json tool_stream(const ToolNames& names, const std::string& code, const std::vector<ToolColumn>& columns,
                 const std::vector<std::string>& key) {
    if (columns.empty()) throw Error("the records have no simple fields (text, number, true/false) to bring in");
    if (key.empty()) throw Error("the records have no fields that tell them apart");
    Json mapping, types = Json::object();
    for (const auto& [name, member, type] : columns) {
        mapping[name] = member;
        if (type != "text") types[name] = type;
    }
    Json stream = {{"name", names.stream}, {"target_table", names.table}, {"key_columns", key}, {"mapping", mapping},
                   {"raw", true},          {"max_pages", kMostPages},     {"code", code}};
    if (!types.empty()) stream["types"] = std::move(types);
    return stream;
}

std::vector<ToolColumn> stream_columns(db::Connection& db, const StreamSpec& stream) {
    std::vector<ToolColumn> columns;
    for (const auto& [name, member] : stream.paths->items()) {
        const auto type = type_of_column(db, stream.target_table, name);
        columns.push_back({name, member.get<std::string>(), type.value_or(stream.type_of(name))});
    }
    return columns;
}

}  // namespace tavro
