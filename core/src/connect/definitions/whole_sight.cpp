#include "definitions/whole_sight.h"

#include <fmt/format.h>

#include <algorithm>

#include "catalog/system_columns.h"
#include "hub/sites.h"
#include "seal/seal_guard.h"

namespace tavro {

namespace {

UserTables missing_stream_tables(db::Connection& db) {
    UserTables tables;
    for (const auto& stream : all_streams(db)) {
        if (table_ownership(db, stream.target_table)) continue;
        auto& columns = tables[stream.target_table] = stream.mapping;
        for (const auto& column : system_columns(stream.raw)) columns.emplace_back(column.name);
    }
    return tables;
}

[[noreturn]] void refuse_partly_seen(std::string_view connector) {
    throw Error(
        fmt::format("connector '{}' reads data that your rights or your access policy keep from you: somebody who sees "
                    "all of its tables does this",
                    connector));
}

// A connector of this address's site that the caller does not see whole.
std::optional<std::string> partly_seen_at_site(const Caller& caller, std::string_view address) {
    const auto site = net::Url::parse(address);
    if (!site || caller.sees_everything()) return std::nullopt;
    const auto sight = definition_sight(caller);
    for (const auto& connector : all_connectors(*store_reader(caller.store))) {
        const auto& spec = connector.spec;
        const auto provider = net::Url::parse((is_mcp_connector(spec) ? spec.mcp_url : spec.base_url).value_or(""));
        if (provider && is_of_site(*provider, site_of_host(*site)) && !sees_connector_whole(sight, connector))
            return connector.name;
    }
    return std::nullopt;
}

}  // namespace

Sight definition_sight(const Caller& caller) {
    if (caller.policies().empty()) return caller.sight();
    const auto missing = missing_stream_tables(*store_reader(caller.store));
    return missing.empty() ? caller.sight() : Sight(caller.store, caller.person, caller.policy().assuming(missing));
}

// Whatever reaches a provider, or shows or changes a connector's code, asks one of these first.
// (HiddenData.ComesFromTheProviderOnlyToThoseWhoSeeItsTables)
bool sees_stream_whole(const Sight& sight, const StreamSpec& stream) { return sight.sees_whole(stream.target_table); }

bool sees_connector_whole(const Sight& sight, const Connector& connector) {
    return std::ranges::all_of(connector.spec.streams,
                               [&](const StreamSpec& stream) { return sees_stream_whole(sight, stream); });
}

void require_stream_whole(const Sight& sight, const StreamSpec& stream) {
    if (!sees_stream_whole(sight, stream)) refuse_partly_seen(stream.connector);
}

void require_connector_whole(const Sight& sight, const Connector& connector) {
    if (!sees_connector_whole(sight, connector)) refuse_partly_seen(connector.name);
}

void require_connector_manager(const Caller& caller, std::string_view name) {
    require_manager(caller.person);
    if (!caller.sees_everything()) require_connector_whole(caller.sight(), load_connector(caller.store, name));
}

bool sees_site_whole(const Caller& caller, std::string_view address) { return !partly_seen_at_site(caller, address); }

void require_site_whole(const Caller& caller, std::string_view address) {
    if (const auto connector = partly_seen_at_site(caller, address)) refuse_partly_seen(*connector);
}

}  // namespace tavro
