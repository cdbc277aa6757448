#include "remote_mcp/server_connector.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "connections/connection_changes.h"
#include "connections/connections.h"
#include "connectors/definition_changes.h"
#include "definitions/addresses.h"
#include "definitions/placeholder_stream.h"
#include "definitions/whole_sight.h"
#include "remote_mcp/state.h"
#include "store/registry.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestHostName = 30;

// The server's own connector or, without one, only the name that is free for it. No connector's name is ever freed, so
// the names have no gaps.
struct Place {
    std::string name;
    std::optional<Connector> connector;
};

Place place_of(db::Connection& db, std::string_view address) {
    const auto server = mcp_server_of(address);
    const auto stem = "mcp_" + identifier_from_text(host_of(trim(address)).value_or(""), kLongestHostName);
    for (int number = 1;; ++number) {
        auto name = number == 1 ? stem : fmt::format("{}_{}", stem, number);
        auto connector = find_connector(db, name);
        if (!connector) return {std::move(name), std::nullopt};
        if (const auto& own = connector->spec.mcp_url; own && mcp_server_of(*own) == server)
            return {std::move(name), std::move(connector)};
    }
}

bool signs_in_from_window(const ConnectorSpec& spec) { return sign_in_kind(spec) == SignInKind::mcp_oauth; }

void change_members(Connector& connector, const Json& members) {
    Json spec = *connector.spec.json;
    spec.update(members);
    connector.spec = {connector.name, std::move(spec)};
}

Connector found_or_new(Store& store, const std::string& address, std::string description) {
    auto [name, connector] = place_of(*store_reader(store), address);
    if (connector) return std::move(*connector);
    const Json spec = {
        {"mcp_url", address}, {"secrets", Json::array()}, {"streams", Json::array({placeholder_stream(name)})}};
    return {.name = name, .spec = {name, spec}, .description = std::move(description)};
}

void define_as_local_owner(LiveConnectors& live, Store& store, const Connector& connector, std::stop_token cancel) {
    connector_define(live, local_owner(store), connector.name, *connector.spec.json, connector.description,
                     std::move(cancel));
}

// An agent may write any definition, so only the stored state tells that a person connected this address.
bool is_kept(db::Connection& db, const Connector& connector) {
    const Json address = McpState(db, connector.name, kDefaultConnection).kept_address();
    return address.is_string() && address == or_null(connector.spec.mcp_url);
}

// An agent may have given the connector another address meanwhile. Whoever stores a secret asks for it under the lock
// of the definitions, so that this cannot happen before the write.
Connector require_mcp_connector(Store& store, std::string_view address) {
    auto connector = find_mcp_connector(*store_reader(store), address);
    if (!connector) throw Error("the connector of this server changed meanwhile: try again");
    return std::move(*connector);
}

// Replaces all that the connection held, an earlier sign-in too.
void store_kept_connection(LiveConnectors& live, Store& store, const std::string& address,
                           const ConnectorSecrets& secrets) {
    const auto connector = require_mcp_connector(store, address);
    with_writer(store, kLocalOwner, [&](db::Connection& db) {
        connection_secrets_delete(db, connector.name, kDefaultConnection);
        save_entered_secrets(db, connector, kDefaultConnection, secrets);
        McpState state(db, connector.name, kDefaultConnection);
        state.save_kept_address(address);
        state.apply(McpEvent::signed_in);
    });
    live.tokens.forget({store.workspace(), connector.name, kDefaultConnection});
    record_audit(store, kLocalOwner, "connector_secrets", "ok", connector.name);
}

bool refuses_secrets(db::Connection& db, const Connector& connector) {
    return std::ranges::any_of(stored_connections(db, connector.name), [](const StoredConnection& connection) {
        return connection.code == kDefaultConnection && connection.last_check && connection.last_check->refused;
    });
}

Json overview_entry(db::Connection& db, const Connector& connector) {
    const auto label = mcp_server_label(db, connector.name, connector.spec);
    Json record = McpState(db, connector.name, kDefaultConnection).record();
    // The state follows the sign-ins alone. A typed token that the server takes no longer is known by the last check.
    if (mcp_server_state(record) == McpServerState::connected && refuses_secrets(db, connector))
        record["state"] = state_word(McpServerState::needs_sign_in);
    const auto sentence = mcp_state_sentence(label, record);
    return {{"id", connector.name},
            {"url", or_null(connector.spec.mcp_url)},
            {"name", label},
            {"state", member(record, "state")},
            {"last_read_at", member(record, "last_read_at")},
            {"last_ok_at", member(record, "last_ok_at")},
            {"sentence", sentence ? Json(*sentence) : Json()}};
}

}  // namespace

std::string identifier_from_text(std::string_view text, std::size_t longest) {
    auto name = ascii_words(text);
    if (name.empty() || name.front() <= '9') name.insert(0, "s");
    return name.substr(0, longest);
}

std::optional<Connector> find_mcp_connector(db::Connection& db, std::string_view address) {
    return place_of(db, address).connector;
}

std::string mcp_connector_name(db::Connection& db, std::string_view address) { return place_of(db, address).name; }

std::optional<ConnectionSnapshot> mcp_server_connection(Store& store, std::string_view address) {
    auto db = store_reader(store);
    const db::Transaction one_moment(*db);
    const auto connector = find_mcp_connector(*db, address);
    return connector ? std::optional(read_connection(*db, connector->name, kDefaultConnection)) : std::nullopt;
}

bool mcp_signed_in(TokenCache& tokens, Store& store, std::string_view address) {
    const auto connection = mcp_server_connection(store, address);
    if (!connection || !signs_in_from_window(connection->spec())) return false;
    const auto state = McpState(*store_reader(store), connection->connector.name, connection->connection).state();
    return state != McpServerState::needs_sign_in &&
           is_connected(tokens, connection_key(store, *connection), connection->spec(), connection->secrets);
}

bool is_mcp_server_in_use(Store& store, std::string_view address) {
    auto db = store_reader(store);
    const auto connector = find_mcp_connector(*db, address);
    return connector && (signs_in_from_window(connector->spec) || is_kept(*db, *connector)) &&
           McpState(*db, connector->name, kDefaultConnection).state() != McpServerState::disconnected;
}

Caller local_owner(Store& store) {
    return {store, {.email = std::string(kLocalOwner), .rights = {"read", "write", "schema"}}};
}

void mcp_connector_from_sign_in(LiveConnectors& live, Store& store, const std::string& address,
                                std::stop_token cancel) {
    const auto lock = live.lock_definitions(store.workspace());
    auto connector = found_or_new(store, address, "Signed in from the window (company server)");
    if (signs_in_from_window(connector.spec) && connector.spec.mcp_url == trim(address)) return;
    change_members(connector, {{"mcp_url", address}, {"auth", {{"kind", "mcp_oauth"}}}});
    define_as_local_owner(live, store, connector, std::move(cancel));
}

std::string keep_mcp_server(LiveConnectors& live, Store& store, const std::string& address, const std::string& token,
                            std::stop_token cancel) {
    const auto lock = live.lock_definitions(store.workspace());
    auto connector = found_or_new(store, address, "Connected from the window (company server)");
    const auto before = connector.spec;
    change_members(connector, {{"mcp_url", address}});
    change_members(connector, mcp_token_members(token));
    const auto secrets = checked_secrets(connector, token.empty() ? Json::object() : Json{{"token", token}});
    // A new version would need a new dry run and end the connector's schedules.
    if (*before.auth.json != *connector.spec.auth.json || before.mcp_url != address)
        define_as_local_owner(live, store, connector, std::move(cancel));
    store_kept_connection(live, store, address, secrets);
    return connector.name;
}

Json mcp_token_members(std::string_view token) {
    if (token.empty()) return {{"secrets", Json::array()}, {"auth", {{"kind", "none"}}}};
    return {{"secrets", Json::array({{{"name", "token"}, {"label", "Token"}}})},
            {"auth", {{"kind", "bearer"}, {"secret", "token"}}}};
}

void save_mcp_token(LiveConnectors& live, Store& store, std::string_view address, const std::string& token) {
    if (token.empty()) return;
    const auto lock = live.lock_definitions(store.workspace());
    connector_secrets_set(live.tokens, Caller::administrator(store), require_mcp_connector(store, address).name,
                          kDefaultConnection, {{"token", token}});
}

Json mcp_questions_for(const Caller& caller) {
    Json questions = Json::array();
    if (!caller.person.manages()) return questions;
    auto db = store_reader(caller.store);
    for (const auto& connector : all_connectors(*db))
        if (sees_connector_whole(caller.sight(), connector))
            for (auto& question : mcp_tool_questions(*db, connector.name)) questions.push_back(std::move(question));
    return questions;
}

Json mcp_connectors_overview(const Caller& caller) {
    require_right(caller.person, "read");
    auto db = store_reader(caller.store);
    const db::Transaction one_moment(*db);
    auto listed = all_connectors(*db);
    std::erase_if(listed, [&](const Connector& connector) {
        return !signs_in_from_window(connector.spec) && !is_kept(*db, connector);
    });
    Json entries = Json::array();
    for (const auto& connector : listed) entries.push_back(overview_entry(*db, connector));
    return {{"connections", std::move(entries)}, {"questions", mcp_questions_for(caller)}};
}

}  // namespace tavro
