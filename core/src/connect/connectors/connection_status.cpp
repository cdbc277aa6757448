#include "connectors/connection_status.h"

#include <fmt/format.h>

#include "base/json.h"
#include "connections/connections.h"
#include "connections/last_runs.h"
#include "connections/schedules.h"
#include "connections/secrets.h"
#include "connections/stream_progress.h"
#include "connectors/owned_tables.h"
#include "definitions/addresses.h"
#include "definitions/placeholder_stream.h"
#include "definitions/visible_streams.h"
#include "hub/browser_hub.h"
#include "sign_in/oauth_states.h"
#include "sign_in/sessions.h"

namespace tavro {

namespace {

// The workspace's connections at one moment.
class Reading {
  public:
    Reading(TokenCache& tokens, Store& store) : tokens_(tokens), store_(store) {}

    db::Connection& db() { return *reader_; }
    bool connected(const Connector& connector, const StoredConnection& connection, const ConnectorSecrets& secrets) {
        return !connection.sign_in_refusal &&
               is_connected(tokens_, {store_.workspace(), connector.name, connection.code}, connector.spec, secrets);
    }

  private:
    TokenCache& tokens_;
    Store& store_;
    Reader reader_{store_};
    const db::Transaction one_moment_{*reader_};
};

// Whether the connection works, as people are told. Only an answer of the provider says that it does.
std::string_view state_word(const ConnectorSpec& spec, const StoredConnection& connection,
                            const ConnectorSecrets& secrets, bool connected) {
    const auto& check = connection.last_check;
    if (connection.auth_kind && connection.auth_kind != spec.auth.kind.value_or("")) return "outdated";
    if (connection.sign_in_refusal || (check && check->refused)) return "refused";
    // A remote MCP server that ends a sign-in leaves what was agreed with it, and a person who disconnects it does not.
    if (!connected) return sign_in_kind(spec) == SignInKind::mcp_oauth && !secrets.empty() ? "refused" : "missing";
    if (!check) return "untried";
    return check->ok ? "works" : "failed";
}

// `check_name` is the name of the member that holds the last check.
Json connection_entry(Reading& reading, const Connector& connector, const StoredConnection& connection,
                      const ConnectorSecrets& secrets, bool is_default, const char* check_name) {
    const auto& spec = connector.spec;
    const auto kind = spec.auth.kind.value_or("");
    const auto type = connection.auth_kind.value_or(kind);
    const auto& check = connection.last_check;
    Json entry = {{"connection", connection.code},
                  {"label", connection.label},
                  {"default", is_default},
                  {"type", type},
                  {"connected", reading.connected(connector, connection, secrets)},
                  {"needs_review", type != kind},
                  {check_name, check ? Json{{"at", check->at}, {"ok", check->ok}, {"detail", check->detail}} : Json()},
                  {"can_check", spec.auth_check || is_mcp_connector(spec)}};
    if (const auto end = sign_in_end(secrets)) entry["signed_in_until"] = *end;
    return entry;
}

Json listed_connections(Reading& reading, const Connector& connector) {
    const auto connections = connections_of(reading.db(), connector.name);
    Json entries = Json::array();
    for (const auto& connection : connections) {
        const auto secrets = connection_secrets(reading.db(), connector.name, connection.code);
        entries.push_back(connection_entry(reading, connector, connection, secrets,
                                           &connection == &default_among(connections), "last_check"));
    }
    return {{"connector", connector.name}, {"connections", std::move(entries)}};
}

struct OverviewConnections {
    Json entries = Json::array();
    Json default_secrets;
    bool any_connected = false;
    bool any_secret = false;
};

OverviewConnections overview_connections(Reading& reading, const Connector& connector) {
    const auto connections = connections_of(reading.db(), connector.name);
    OverviewConnections overview;
    for (const auto& connection : connections) {
        const auto secrets = connection_secrets(reading.db(), connector.name, connection.code);
        const bool is_default = &connection == &default_among(connections);
        Json entry = connection_entry(reading, connector, connection, secrets, is_default, "check");
        const bool connected = entry["connected"] == true;
        entry["state"] = state_word(connector.spec, connection, secrets, connected);
        entry["signing_in"] = is_signing_in(reading.db(), connector.name, connection.code);
        entry["secrets"] = declared_secrets(connector.spec, secrets);
        if (is_default) overview.default_secrets = entry["secrets"];
        overview.any_connected |= connected;
        overview.any_secret |= !secrets.empty();
        overview.entries.push_back(std::move(entry));
    }
    return overview;
}

Json overview_stream(db::Connection& db, const VisibleStreams& visible, const StreamSpec& stream) {
    Json entry = {{"name", stream.name},
                  {"table", stream.target_table},
                  {"every_minutes", or_null(stream.schedule.every_minutes)},
                  {"enabled", false},
                  {"paused_reason", nullptr},
                  {"next_run", nullptr},
                  {"tried", has_clean_dry_run(db, stream.connector, stream.name)},
                  {"connections", nullptr},
                  {"connection_in_key", stream.connection_in_key},
                  {"runs", last_runs(db, visible, stream.connector, stream.name)}};
    for (auto& row : db.query("SELECT enabled, connections, next_run FROM _tavro_connector_schedule "
                              "WHERE connector=? AND stream=?",
                              stream.connector, stream.name)) {
        entry["enabled"] = row.integer(0) == 1;
        if (row.integer(0) == 1) entry["next_run"] = row.json(2);
        if (row.integer(0) == 0) entry["paused_reason"] = paused_reason(db, stream);
        if (const auto codes = text_list(parse_json(row.view(1)).value_or(nullptr))) entry["connections"] = *codes;
    }
    return entry;
}

std::string_view what_a_person_gives(const ConnectorSpec& spec) {
    const auto kind = sign_in_kind(spec);
    if (kind == SignInKind::none || kind == SignInKind::session) return sign_in_word(kind);
    return needs_authorization(spec) ? "oauth" : "secrets";
}

Json overview_entry(Reading& reading, const Connector& connector, const VisibleStreams& visible) {
    const auto& spec = connector.spec;
    const auto& auth = spec.auth;
    Json streams = Json::array();
    for (const auto& stream : spec.streams)
        if (!is_placeholder(stream) && visible.shows(connector.name, stream.name))
            streams.push_back(overview_stream(reading.db(), visible, stream));
    const auto count = streams.size();
    // After the runs, so that it is not older than what they tell of a connection.
    auto connections = overview_connections(reading, connector);
    Json entry = {{"name", connector.name},
                  {"version", connector.version},
                  {"kind", is_mcp_connector(spec) ? "mcp" : "api"},
                  {"auth", auth.kind.value_or("")},
                  {"needs", what_a_person_gives(spec)},
                  {"connected", connections.any_connected},
                  {"host", or_null(provider_host(spec))},
                  {"docs_host", or_null(host_of(spec.docs_url.value_or("")))},
                  {"login_host", or_null(host_of(auth.authorize_url.empty() ? auth.login_url : auth.authorize_url))},
                  {"secrets", std::move(connections.default_secrets)},
                  {"connections", std::move(connections.entries)},
                  {"has_secrets", connections.any_secret},
                  {"stream_list", std::move(streams)},
                  {"description", connector.description},
                  {"streams", count}};
    if (is_detached(reading.db(), spec)) entry["detached"] = true;
    return entry;
}

struct SignInStatus {
    const char* status;
    std::string note;
};

SignInStatus sign_in_status(const ConnectorSpec& spec, const ConnectorSecrets& secrets, bool connected,
                            bool browser_connected) {
    if (connected)
        return {"connected", "nothing is missing: `connection_check` asks the service whether it accepts the sign-in"};
    if (browser_connected && chosen_lane(secrets) != Lane::cloud)
        return {"connected", "no session is shared: calls go through the person's browser, while that is open"};
    if (uses_session(spec)) {
        return {"needs_person",
                "the person shares their session of the site from their browser; if they use the Tavro app, with this "
                "workspace open in its window"};
    }
    if (sign_in_kind(spec) == SignInKind::mcp_oauth)
        return {"needs_admin", fmt::format("the person signs in to the server {}", kServerSignInPlace)};
    if (!missing_secrets(spec, secrets).empty())
        return {"needs_admin", "an administrator sets the missing secrets in the console; you never see them"};
    return {"needs_admin", "an administrator clicks “Connect” in the console to authorize the account"};
}

Json lane_status(const ConnectorSpec& spec, const ConnectorSecrets& secrets, bool browser_connected,
                 std::optional<Lane> winner) {
    const auto chosen = chosen_lane(secrets);
    const bool fell_back = !chosen && winner && winner != Lane::cloud;
    return {{"lane", chosen ? lane_word(*chosen) : "auto"},
            {"session_shared", holds_session(spec, secrets)},
            {"browser_connected", browser_connected},
            {"fell_back_to_browser", fell_back},
            {"fell_back_to", fell_back ? Json(lane_word(*winner)) : Json()}};
}

}  // namespace

Json connector_authenticate(LiveConnectors& live, const Caller& caller, std::string_view name) {
    Reading reading(live.tokens, caller.store);
    const auto connector = load_connector(reading.db(), name);
    const auto connections = connections_of(reading.db(), name);
    const auto& connection = default_among(connections);
    const ConnectionKey key{caller.store.workspace(), connector.name, connection.code};
    const auto secrets = connection_secrets(reading.db(), name, key.connection);
    const bool session = uses_session(connector.spec);
    const auto owner = session ? session_owner(live.hub, caller.store, secrets, caller.person.email) : "";
    const bool browser_connected = session && live.hub.hub_has_browser(owner);
    const auto refusal =
        owner.empty() ? std::nullopt : session_refusal({caller.store, stored_person(caller.store, owner)}, connector);
    const auto [status, note] =
        refusal ? SignInStatus{"needs_person", *refusal}
        : connection.sign_in_refusal
            ? SignInStatus{"needs_admin", *connection.sign_in_refusal}
            : sign_in_status(connector.spec, secrets, reading.connected(connector, connection, secrets),
                             browser_connected);
    Json answer = {{"connector", connector.name},
                   {"version", connector.version},
                   {"status", status},
                   {"secrets_missing", missing_secrets(connector.spec, secrets)}};
    if (session) answer.update(lane_status(connector.spec, secrets, browser_connected, live.lanes.find(key)));
    answer["note"] = note;
    return answer;
}

Json connection_list(TokenCache& tokens, const Caller& caller, const std::optional<std::string>& name) {
    require_right(caller.person, "read");
    Reading reading(tokens, caller.store);
    Json entries = Json::array();
    for (const auto& connector : name ? std::vector{load_connector(reading.db(), *name)} : all_connectors(reading.db()))
        entries.push_back(listed_connections(reading, connector));
    return {{"connectors", std::move(entries)},
            {"note",
             "an administrator adds connections in the console; pass `connection` to `connector_run` or "
             "`connector_call` to use another than the default"}};
}

Json declared_secrets(const ConnectorSpec& spec, const ConnectorSecrets& stored) {
    Json entries = Json::array();
    for (const auto& secret : spec.secrets) {
        entries.push_back({{"name", secret.name},
                           {"label", or_null(secret.label)},
                           {"help", or_null(secret.help)},
                           {"set", stored.contains(secret.name)}});
        if (is_optional_secret(spec, secret.name)) entries.back()["optional"] = true;
    }
    return entries;
}

Json connectors_overview(TokenCache& tokens, const Caller& caller) {
    require_right(caller.person, "read");
    const VisibleStreams visible(caller);
    Reading reading(tokens, caller.store);
    Json entries = Json::array();
    for (const auto& connector : all_connectors(reading.db()))
        entries.push_back(overview_entry(reading, connector, visible));
    return {{"connectors", std::move(entries)}};
}

}  // namespace tavro
