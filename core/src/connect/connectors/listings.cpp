/*
 * Answers from the stored definitions which connectors there are and how a single one looks in
 * full. Both functions need `read` and work out the caller's sight before they open the store.
 * They differ in what a hidden table does: the list leaves out that stream, while the view of one
 * connector refuses as a whole.
 */
#include "connectors/listings.h"

#include "connections/connections.h"
#include "connectors/owned_tables.h"
#include "definitions/addresses.h"
#include "definitions/package_summary.h"
#include "definitions/whole_sight.h"

namespace tavro {

namespace {

// Only the target table decides. A connector whose streams are all hidden is still listed, with an
// empty array. For code and write-back it tells just whether there is any.
Json listed_streams(const Sight& sight, const ConnectorSpec& spec) {
    Json streams = Json::array();
    for (const auto& stream : spec.streams) {
        if (!sight.sees(stream.target_table)) continue;
        streams.push_back({{"name", stream.name},
                           {"target_table", stream.target_table},
                           {"code", !stream.code.empty()},
                           {"write_back", stream.write.has_value()}});
    }
    return streams;
}

}  // namespace

Json connector_list(const Caller& caller) {
    require_right(caller.person, "read");
    const auto sight = definition_sight(caller);
    auto db = store_reader(caller.store);
    Json connectors = Json::array();
    for (const auto& connector : all_connectors(*db)) {
        const auto host = provider_host(connector.spec);
        const auto missing = missing_in_default_connection(*db, connector);
        connectors.push_back({{"connector", connector.name},
                              {"version", connector.version},
                              {"description", connector.description},
                              {"host", host ? Json(*host) : Json()},
                              {"secrets_missing", missing},
                              {"streams", listed_streams(sight, connector.spec)}});
        // Judged by the whole definition, not by the streams left after the filter. The key is
        // absent when the connector is in service.
        if (is_detached(*db, connector.spec)) connectors.back()["detached"] = true;
    }
    return {
        {"connectors", std::move(connectors)},
        {"note", "`connector_get` shows one connector in full; an administrator sets missing secrets in the console"}};
}

Json connector_get(const Caller& caller, std::string_view name) {
    require_right(caller.person, "read");
    const auto sight = definition_sight(caller);
    auto db = store_reader(caller.store);
    const auto connector = load_connector(*db, name);
    // The spec goes out unfiltered below, code included, so the refusal has to come before the
    // answer is built.
    require_connector_whole(sight, connector);
    const auto missing = missing_in_default_connection(*db, connector);
    return {{"connector", connector.name},
            {"version", connector.version},
            {"description", connector.description},
            {"spec", *connector.spec.json},
            {"secrets_missing", missing},
            {"package", package_summary(connector.spec)},
            {"note", "change one stream with `connector_stream_set`; the values of secrets are never returned"}};
}

}  // namespace tavro
