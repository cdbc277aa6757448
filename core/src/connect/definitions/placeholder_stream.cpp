/*
 * Builds the placeholder stream of a connector and knows it again by its fixed code and derived
 * name, without a marker of its own, to keep it out of definitions and to list its tables.
 */
#include "definitions/placeholder_stream.h"

#include <algorithm>

#include "catalog/stream_tables.h"

namespace tavro {

namespace {

// is_placeholder compares with this text, so a change here would leave placeholders stored earlier
// unrecognised.
constexpr std::string_view kCode = "function run(ctx) {}";

std::string name_for(std::string_view connector) {
    // `mcp_shop` gives `probe_shop`. Without `_` the whole name is kept, since npos + 1 is 0.
    return std::string("probe_").append(connector.substr(connector.find('_') + 1));
}

}  // namespace

Json placeholder_stream(std::string_view connector) {
    const auto name = name_for(connector);
    return {
        {"name", name}, {"target_table", name}, {"key_columns", {"id"}}, {"mapping", {{"id", "id"}}}, {"code", kCode}};
}

bool is_placeholder(const StreamSpec& stream) {
    return stream.code == kCode && stream.name == name_for(stream.connector);
}

Json without_placeholder(std::string_view connector, Json spec) {
    const auto stands_in = [&](const Json& stream) { return is_placeholder(read_stream(connector, stream)); };
    // An empty list counts as all placeholders too and goes back unchanged.
    if (!member(spec, "streams").is_array() || std::ranges::all_of(spec["streams"], stands_in)) return spec;
    Json streams = Json::array();
    for (auto& stream : spec["streams"])
        if (!stands_in(stream)) streams.push_back(std::move(stream));
    spec["streams"] = std::move(streams);
    return spec;
}

std::set<std::string, std::less<>> placeholder_tables(db::Connection& db) {
    std::set<std::string, std::less<>> names;
    for (const auto& stream : all_streams(db))
        if (is_placeholder(stream)) names.insert({stream.target_table, active_view(stream.target_table)});
    return names;
}

}  // namespace tavro
