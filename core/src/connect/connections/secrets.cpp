#include "connections/secrets.h"

#include <fmt/format.h>

#include "base/text.h"
#include "base/time.h"
#include "definitions/connector.h"
#include "link/token_answer.h"

namespace tavro {

namespace {

std::string how_to_sign_in_again(db::Connection& db, std::string_view connector) {
    const auto found = find_connector(db, connector);
    if (found && sign_in_kind(found->spec) == SignInKind::mcp_oauth)
        return fmt::format("the person signs in to the server again {}", kServerSignInPlace);
    return "an administrator clicks “Connect” in the console to sign in again";
}

}  // namespace

ConnectorSecrets connection_secrets(db::Connection& db, std::string_view connector, std::string_view connection) {
    const auto text = db.find<std::string>(
        "SELECT vals FROM _tavro_connector_secrets WHERE connector=? AND connection=?", connector, connection);
    const auto stored = parse_json(text.value_or("{}"));
    ConnectorSecrets secrets;
    if (!stored || !stored->is_object()) return secrets;
    for (const auto& [name, value] : stored->items())
        if (value.is_string()) secrets[name] = value;
    return secrets;
}

std::string secret_value(const ConnectorSecrets& secrets, std::string_view name) {
    const auto found = secrets.find(name);
    return found == secrets.end() ? "" : found->second;
}

ConnectorSecrets connection_secrets_merge(db::Connection& db, std::string_view connector, std::string_view connection,
                                          const ConnectorSecrets& given) {
    auto secrets = connection_secrets(db, connector, connection);
    if (given.empty()) return secrets;
    for (const auto& [name, value] : given) {
        if (value.size() > kLongestToken)
            throw Error(fmt::format("'{}' has {} kB, and a secret may have {} kB: is it the right text?", name,
                                    value.size() / 1000, kLongestToken / 1000));
        secrets[name] = value;
    }
    db.run("INSERT OR REPLACE INTO _tavro_connector_secrets(connector,connection,vals) VALUES(?,?,?)", connector,
           connection, json_text(secrets));
    return secrets;
}

void connection_secrets_delete(db::Connection& db, std::string_view connector, std::string_view connection) {
    db.run("DELETE FROM _tavro_connector_secrets WHERE connector=? AND connection=?", connector, connection);
}

bool connection_secrets_remove(db::Connection& db, std::string_view connector, std::string_view connection,
                               const std::vector<std::string>& names) {
    auto secrets = connection_secrets(db, connector, connection);
    if (std::erase_if(secrets, [&](const auto& entry) { return contains(names, entry.first); }) == 0) return false;
    db.run("UPDATE _tavro_connector_secrets SET vals=? WHERE connector=? AND connection=?", json_text(secrets),
           connector, connection);
    return true;
}

void forget_connector_secrets(db::Connection& db, std::string_view connector) {
    // A connection may exist through its secrets alone, and would go with them.
    db.run(
        "INSERT OR IGNORE INTO _tavro_connections(connector,connection,label) "
        "SELECT connector, connection, connection FROM _tavro_connector_secrets WHERE connector=?",
        connector);
    db.run("DELETE FROM _tavro_connector_secrets WHERE connector=?", connector);
    db.run(
        "UPDATE _tavro_connections SET checked_at=NULL, check_ok=NULL, check_detail=NULL, check_refused=NULL, "
        "sign_in_refusal=NULL "
        "WHERE connector=?",
        connector);
    db.run("DELETE FROM _tavro_oauth_states WHERE connector=?", connector);
}

std::vector<std::string> missing_secrets(const ConnectorSpec& spec, const ConnectorSecrets& secrets) {
    auto missing = needed_secrets(spec);
    std::erase_if(missing, [&](const std::string& name) { return secrets.contains(name); });
    return missing;
}

bool holds_session(const ConnectorSpec& spec, const ConnectorSecrets& secrets) {
    return secrets.contains(spec.auth.cookies_secret);
}

bool holds_sign_in(const ConnectorSecrets& secrets) {
    if (secrets.contains(kRefreshToken)) return true;
    return secrets.contains(kAccessToken) && sign_in_end(secrets).value_or("9999") > utc_text();
}

std::optional<std::string> sign_in_end(const ConnectorSecrets& secrets) {
    const auto end = secrets.find(kAccessEnd);
    return end == secrets.end() ? std::nullopt : std::optional(end->second);
}

std::string sign_in_end_text(const ConnectorSecrets& secrets) {
    const auto end = sign_in_end(secrets);
    return end ? fmt::format(" until {} UTC, and needs a new sign-in then", *end) : "";
}

std::vector<std::string> ending_sign_ins(db::Connection& db) {
    // Earlier builds stored the end alone.
    constexpr const char* kEnding = R"sql(
SELECT connector, connection, stored ->> ?1 AS ending
FROM (SELECT *, iif(json_valid(vals), vals, '{}') AS stored FROM _tavro_connector_secrets)
WHERE coalesce(stored ->> ?2, datetime(ending, '-3 days')) < datetime('now') ORDER BY connector, connection)sql";
    std::vector<std::string> texts;
    for (auto& row : db.query(kEnding, kAccessEnd, kAccessEndNears)) {
        const auto end = row.text(2);
        texts.push_back(fmt::format("the sign-in of connection '{}' of '{}' {} at {} UTC: {}", row.text(1), row.text(0),
                                    end > utc_text() ? "ends" : "ended", end, how_to_sign_in_again(db, row.text(0))));
    }
    return texts;
}

bool is_connected(TokenCache& tokens, const ConnectionKey& key, const ConnectorSpec& spec,
                  const ConnectorSecrets& secrets) {
    if (sign_in_kind(spec) == SignInKind::mcp_oauth && tokens.has_good_token(key)) return true;
    if (uses_session(spec)) return holds_session(spec, secrets);
    return missing_secrets(spec, secrets).empty() && (!needs_authorization(spec) || holds_sign_in(secrets));
}

}  // namespace tavro
