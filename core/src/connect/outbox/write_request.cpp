#include "outbox/write_request.h"

namespace tavro {

Json handler_values(Json values, const StreamSpec& stream) {
    for (auto& [column, value] : values.items()) {
        const auto type = stream.types.find(column);
        if (type == stream.types.end()) continue;
        if (type->second == "boolean" && value.is_number()) value = value != 0;
        if (type->second == "json" && value.is_string()) value = parse_json(value.get<std::string>()).value_or(value);
    }
    return values;
}

std::string provider_id_of(const OutboxEntry& entry) { return entry.payload.provider_id.value_or(entry.row.source_id); }

Json build_write_request(const OutboxEntry& entry, const StreamSpec& stream) {
    const auto& content = entry.payload.to_send();
    Json request = {
        {"op", op_word(entry.op)}, {"connection", entry.connection}, {"row", handler_values(content.values, stream)}};
    if (entry.op == OutboxOp::create) return request;
    request["id"] = provider_id_of(entry);
    request["changes"] = handler_values(content.changes.after, stream);
    request["old"] = handler_values(content.changes.before, stream);
    request["base"] = entry.payload.base.json();
    return request;
}

}  // namespace tavro
