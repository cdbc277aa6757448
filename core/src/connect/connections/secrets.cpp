#include "connections/secrets.h"

#include <fmt/format.h>

#include "base/crypto.h"
#include "base/text.h"
#include "base/time.h"
#include "definitions/connector.h"

namespace tavro {

namespace {

std::string how_to_sign_in_again(db::Connection& db, std::string_view connector) {
    const auto found = find_connector(db, connector);
    if (found && sign_in_kind(found->spec) == SignInKind::mcp_oauth)
        return fmt::format("the person signs in to the server again {}", kServerSignInPlace);
    return "an administrator clicks “Connect” in the console to sign in again";
}

std::string minute_text(Clock::time_point moment) {
    return utc_text(moment).substr(0, std::string_view("2027-01-31 09:30").size());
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

ConnectorSecrets lasting_sign_in(const TokenAnswer& answer) {
    const auto who = answer.subject.empty() ? kNobodyNamed + random_hex(8) : answer.subject;
    if (!answer.refresh_token.empty()) return {{kSignedInAs, who}, {kRefreshToken, answer.refresh_token}};
    ConnectorSecrets tokens = {{kSignedInAs, who}, {kAccessToken, answer.access_token}};
    if (answer.end_known) {
        const auto lifetime = std::chrono::floor<std::chrono::seconds>(answer.lifetime);
        const auto end = Clock::now() + lifetime;
        tokens[kAccessEnd] = minute_text(end);
        // A token of an hour would otherwise be near its end from the start.
        tokens[kAccessEndNears] = minute_text(end - std::min<Clock::duration>(lifetime / 4, std::chrono::days(3)));
    }
    return tokens;
}

void forget_lasting_sign_in(db::Connection& db, std::string_view connector, std::string_view connection) {
    connection_secrets_remove(db, connector, connection,
                              {kSignedInAs, kRefreshToken, kAccessToken, kAccessEnd, kAccessEndNears});
}

AccessToken stored_access_token(const ConnectorSecrets& secrets) {
    const auto end = parse_moment(sign_in_end(secrets).value_or(""));
    return {.value = secret_value(secrets, kAccessToken),
            .usable_until = end ? deadline_after(*end - current_moment()) : Deadline::max(),
            .end_known = end.has_value()};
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
