#include "writeback/write_spec.h"

#include <fmt/format.h>

#include "base/json_view.h"
#include "base/text.h"
#include "connections/connections.h"
#include "outbox/bindings.h"

namespace tavro {

std::vector<std::string> writable_columns(const Json& stream) {
    const auto write = JsonView(stream)["write"];
    if (write.json("columns").is_array()) return write.texts("columns");
    auto shape = stream_shape("", stream);
    std::erase_if(shape.mapping, [&](const std::string& column) {
        return contains(shape.key_columns, column) || column == shape.created_at || column == shape.updated_at ||
               column == shape.deleted_flag;
    });
    return std::move(shape.mapping);
}

Json handler_values(Json values, const StreamShape& stream) {
    for (auto& [column, value] : values.items()) {
        const auto type = stream.types.find(column);
        if (type == stream.types.end()) continue;
        if (type->second == "boolean" && value.is_number()) value = value != 0;
        if (type->second == "json" && value.is_string()) value = parse_json(value.get<std::string>()).value_or(value);
    }
    return values;
}

const Json& answer_paths(const Json& stream) {
    const auto& own = JsonView(stream)["write"].json("mapping");
    return own.is_object() ? own : JsonView(stream).object("mapping");
}

WritebackStream writeback_stream(db::Connection& db, const WritebackTable& binding) {
    const auto connector = find_connector(db, binding.connector);
    if (!connector) throw Error(fmt::format("connector '{}' is gone", binding.connector));
    if (connector->spec.is_null()) throw Error("stored specification unreadable");
    const auto* stream = find_stream(connector->spec, binding.stream);
    if (!stream) throw Error(fmt::format("stream {}.{} is gone", binding.connector, binding.stream));
    return {.shape = stream_shape(binding.connector, *stream),
            .writable = writable_columns(*stream),
            .handler_hash = write_handler_hash(connector->spec, *stream),
            .connections = connection_codes(db, binding.connector)};
}

}  // namespace tavro
