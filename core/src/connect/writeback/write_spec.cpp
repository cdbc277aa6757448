#include "writeback/write_spec.h"

#include <fmt/format.h>

#include <map>

#include "connections/connections.h"
#include "connections/made_for.h"
#include "outbox/bindings.h"

namespace tavro {

const Json& answer_paths(const StreamSpec& stream) {
    return stream.write && stream.write->mapping ? *stream.write->mapping : *stream.paths;
}

namespace {

// Many rows of one write have the same connection.
auto made_for_lookup(const Store& store, db::Connection& db, const std::string& connector) {
    return
        [&store, &db, connector, known = std::map<std::string, std::string>()](const std::string& connection) mutable {
            auto& text = known[connection];
            if (text.empty()) text = made_for(store, read_connection(db, connector, connection));
            return text;
        };
}

}  // namespace

WritebackStream writeback_stream(const Store& store, db::Connection& db, const WritebackTable& binding) {
    const auto connector = find_connector(db, binding.connector);
    if (!connector) throw Error(fmt::format("connector '{}' is gone", binding.connector));
    if (connector->spec.is_null()) throw Error("stored specification unreadable");
    const auto* stream = find_stream(connector->spec, binding.stream);
    if (!stream) throw Error(fmt::format("stream {}.{} is gone", binding.connector, binding.stream));
    return {.shape = *stream,
            .writable = writable_columns(*stream),
            .handler_hash = write_handler_hash(connector->spec, *stream),
            .connections = connection_codes(db, binding.connector),
            .made_for = made_for_lookup(store, db, binding.connector)};
}

}  // namespace tavro
