#include "remote_mcp/server_connector.h"

#include <fmt/format.h>

#include "base/text.h"
#include "connectors/addresses.h"
#include "connectors/connection_changes.h"
#include "connectors/connections.h"
#include "connectors/definitions.h"
#include "net/url.h"
#include "remote_mcp/state.h"
#include "store/registry.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestHostName = 30;

std::string host_identifier(std::string_view address) {
    return identifier_from_text(host_of(address).value_or(""), kLongestHostName);
}

bool belongs_to(const Connector& connector, std::string_view address) {
    const auto own = JsonView(connector.spec).maybe_text("mcp_url");
    return own && origin_of(*own) == origin_of(address);
}

bool signs_in_from_window(JsonView spec) { return sign_in_kind(spec) == SignInKind::mcp_oauth; }

// A connector needs a stream, and no tool has been brought in yet.
Json mcp_connector_spec(const std::string& address) {
    const auto name = "probe_" + host_identifier(address);
    const Json placeholder = {{"name", name},
                              {"target_table", name},
                              {"key_columns", {"id"}},
                              {"mapping", {{"id", "id"}}},
                              {"code", "function run(ctx) {}"}};
    return {{"mcp_url", address}, {"secrets", Json::array()}, {"streams", Json::array({placeholder})}};
}

Connector new_mcp_connector(const std::string& address, std::string description) {
    return {.name = mcp_connector_name(address),
            .spec = mcp_connector_spec(address),
            .description = std::move(description)};
}

// Refuses when somebody stored another version since this connector was read.
void define_as_local_owner(LiveConnectors& live, Store& store, const Connector& connector, std::stop_token cancel) {
    connector_define(live, local_owner(store), connector.name, connector.spec, connector.description, std::move(cancel),
                     connector.version);
}

// An agent may write any definition, so only the stored state tells that a person connected this address.
bool is_kept(db::Connection& db, const Connector& connector) {
    const Json address = McpState(db, connector.name, kDefaultConnection).kept_address();
    return address.is_string() && address == member(connector.spec, "mcp_url");
}

// Another path on the same origin is another server, which takes the connector only after a disconnect.
std::optional<Connector> connector_to_keep(Store& store, const std::string& address) {
    const Json record = McpState(*store_reader(store), mcp_connector_name(address), kDefaultConnection).record();
    return member(record, "state") == "disconnected" ? claim_mcp_connector(store, address)
                                                     : mcp_connector_reading(store, address);
}

// Replaces all that the connection held, an earlier sign-in too.
void store_kept_connection(LiveConnectors& live, Store& store, const std::string& address,
                           const ConnectorSecrets& secrets) {
    // The lock keeps an agent from giving the connector another address between the check and the write.
    const auto lock = live.lock_definitions(store.workspace());
    const auto connector = mcp_connector_reading(store, address);
    if (!connector) refuse_other_address(mcp_connector_name(address));
    with_writer(store, kLocalOwner, [&](db::Connection& db) {
        connection_secrets_delete(db, connector->name, kDefaultConnection);
        store_entered_secrets(db, *connector, kDefaultConnection, secrets);
        McpState state(db, connector->name, kDefaultConnection);
        state.save_kept_address(address);
        state.apply(McpEvent::signed_in);
    });
    live.tokens.forget({store.workspace(), connector->name, kDefaultConnection});
    store_audit(store, kLocalOwner, "connector_secrets", "ok", connector->name);
}

Json overview_entry(db::Connection& db, const Connector& connector) {
    const Json record = McpState(db, connector.name, kDefaultConnection).record();
    const auto label = mcp_server_label(connector.name, connector.spec);
    const auto sentence = mcp_state_sentence(label, record);
    return {{"id", connector.name},
            {"url", member(connector.spec, "mcp_url")},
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

std::string mcp_connector_name(std::string_view address) { return "mcp_" + host_identifier(address); }

std::optional<ConnectionSnapshot> mcp_server_connection(Store& store, std::string_view address) {
    auto db = store_reader(store);
    const db::Transaction one_moment(*db);
    const auto connector = find_connector(*db, mcp_connector_name(address));
    if (!connector || !belongs_to(*connector, address)) return std::nullopt;
    return read_connection(*db, connector->name, kDefaultConnection);
}

std::optional<Connector> claim_mcp_connector(Store& store, std::string_view address) {
    auto connector = find_connector(*store_reader(store), mcp_connector_name(address));
    if (connector && !belongs_to(*connector, address)) refuse_other_address(connector->name);
    return connector;
}

std::optional<Connector> mcp_connector_reading(Store& store, std::string_view address) {
    auto connector = claim_mcp_connector(store, address);
    if (!connector) return std::nullopt;
    const auto plain = [](std::string_view text) {
        return net::without_trailing_slashes(net::Url::parse(text)->target());
    };
    if (plain(JsonView(connector->spec).text("mcp_url")) != plain(address)) refuse_other_address(connector->name);
    return connector;
}

void require_no_other_address(Store& store, std::string_view address) { mcp_connector_reading(store, address); }

void refuse_other_address(std::string_view connector) {
    throw Error(fmt::format("the connector '{}' already reads another address", connector));
}

bool mcp_signed_in(TokenCache& tokens, Store& store, std::string_view address) {
    const auto connection = mcp_server_connection(store, address);
    return connection && signs_in_from_window(connection->spec()) &&
           is_connected(tokens, connection_key(store, *connection), connection->spec(), connection->secrets);
}

Caller local_owner(Store& store) {
    return {store, {.email = std::string(kLocalOwner), .rights = {"read", "write", "schema"}}};
}

void mcp_connector_from_sign_in(LiveConnectors& live, Store& store, const std::string& address,
                                std::stop_token cancel) {
    auto connector = claim_mcp_connector(store, address)
                         .value_or(new_mcp_connector(address, "Signed in from the window (company server)"));
    if (signs_in_from_window(connector.spec) && JsonView(connector.spec).text("mcp_url") == trim(address)) return;
    connector.spec["mcp_url"] = address;
    connector.spec["auth"] = {{"kind", "mcp_oauth"}};
    define_as_local_owner(live, store, connector, std::move(cancel));
}

void keep_mcp_server(LiveConnectors& live, Store& store, const std::string& address, const std::string& token,
                     std::stop_token cancel) {
    auto connector = connector_to_keep(store, address)
                         .value_or(new_mcp_connector(address, "Connected from the window (company server)"));
    const Json before = connector.spec;
    connector.spec["mcp_url"] = address;
    connector.spec.update(mcp_token_members(token));
    const auto secrets = checked_secrets(connector, token.empty() ? Json::object() : Json{{"token", token}});
    // A new version would need a new dry run and end the connector's schedules.
    if (member(before, "auth") != connector.spec["auth"] || member(before, "mcp_url") != address)
        define_as_local_owner(live, store, connector, std::move(cancel));
    store_kept_connection(live, store, address, secrets);
}

Json mcp_token_members(std::string_view token) {
    if (token.empty()) return {{"secrets", Json::array()}, {"auth", {{"kind", "none"}}}};
    return {{"secrets", Json::array({{{"name", "token"}, {"label", "Token"}}})},
            {"auth", {{"kind", "bearer"}, {"secret", "token"}}}};
}

void store_mcp_token(LiveConnectors& live, Store& store, std::string_view address, const std::string& token) {
    if (token.empty()) return;
    // The lock keeps an agent from giving the connector another address between the check and the write.
    const auto lock = live.lock_definitions(store.workspace());
    require_no_other_address(store, address);
    connector_secrets_set(live.tokens, store, mcp_connector_name(address), kDefaultConnection, {{"token", token}},
                          "admin");
}

Json mcp_connectors_overview(Store& store) {
    auto db = store_reader(store);
    const db::Transaction one_moment(*db);
    Json entries = Json::array();
    for (const auto& connector : all_connectors(*db))
        if (signs_in_from_window(connector.spec) || is_kept(*db, connector))
            entries.push_back(overview_entry(*db, connector));
    return {{"connections", std::move(entries)}};
}

}  // namespace tavro
