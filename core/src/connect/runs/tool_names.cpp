#include <fmt/format.h>

#include <algorithm>

#include "base/latin.h"
#include "catalog/stream_tables.h"
#include "definitions/connector.h"
#include "remote_mcp/server_connector.h"
#include "runs/tool_stream.h"
#include "seal/seal_guard.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestStreamName = 30, kLongestTableName = 41;

// A stream without any call reads no other tool: a person or an agent has emptied it.
bool reads_another_tool(const StreamSpec& stream, std::string_view tool) {
    constexpr std::string_view kCall = "ctx.mcp.call(";
    const std::string_view code = stream.code;
    const auto at = code.find(kCall);
    if (at == code.npos) return false;
    const auto called = code.substr(at + kCall.size());
    return !called.starts_with(json_text(tool)) && !called.starts_with(fmt::format("'{}'", tool));
}

// A long host leaves room for the tool, by which people know the table.
std::string table_for(db::Connection& db, const std::string& connector, const std::string& stream) {
    const StreamSpec own{.connector = connector, .name = stream};
    const auto is_taken = [&](const std::string& name) {
        return table_ownership(db, name) || stream_for_table(db, name);
    };
    const auto room = std::max(kLongestTableName - stream.size() - 1, std::size_t{8});
    return free_name(fmt::format("{}_{}", connector.substr(0, room), stream), kLongestTableName,
                     [&](const std::string& name) {
                         const auto found = table_ownership(db, name);
                         if (!found) return !is_taken(name) && !is_taken(active_view(name));
                         return found->owner == own.owner() || found->owner == own.archive_owner();
                     });
}

}  // namespace

std::string free_name(std::string_view text, std::size_t longest,
                      const std::function<bool(const std::string&)>& is_free) {
    const auto stem = identifier_from_text(latin_letters(text), longest);
    auto name = stem;
    for (int number = 2; !is_free(name); ++number) {
        const auto suffix = fmt::format("_{}", number);
        name = stem.substr(0, longest - suffix.size()) + suffix;
    }
    return name;
}

ToolNames names_for_tool(db::Connection& db, const std::string& connector, std::string_view tool) {
    const auto stored = find_connector(db, connector);
    const auto spec = stored ? stored->spec : ConnectorSpec();
    // Streams for tools in other scripts were once all named like this.
    const auto earlier = identifier_from_text(tool, kLongestStreamName);
    const auto* stream = find_stream(spec, earlier);
    if (!stream || reads_another_tool(*stream, tool)) {
        const auto name = free_name(tool, kLongestStreamName, [&](const std::string& free) {
            const auto* other = find_stream(spec, free);
            return !other || !reads_another_tool(*other, tool);
        });
        stream = find_stream(spec, name);
        if (!stream) return {name, table_for(db, connector, name)};
    }
    return {stream->name, stream->target_table};
}

}  // namespace tavro
