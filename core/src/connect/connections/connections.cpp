/*
 * Answers which connections a connector has and which of them a caller means. The list is put
 * together from the connection rows and the stored secrets, and the other lookups by connector
 * build on it. One variant adds an unmarked "default" when nothing is stored, so its list is never
 * empty, which choosing a default relies on. Check results and sign-in refusals are read directly
 * from the connection rows.
 */
#include "connections/connections.h"

#include <fmt/format.h>
#include <re2/re2.h>
#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/text.h"
#include "connections/secrets.h"

namespace tavro {

std::vector<StoredConnection> stored_connections(db::Connection& db, std::string_view connector) {
    std::vector<StoredConnection> connections;
    // The second SELECT adds connections known only through their secrets, with the code as label
    // and no check data. NOT IN keeps a connection that has both from appearing twice. Column
    // positions must match the reads below.
    for (auto& row : db.query(
             "SELECT connection, label, is_default, auth_kind, checked_at, check_ok, check_detail, sign_in_refusal, "
             "check_refused FROM _tavro_connections WHERE connector=?1 "
             "UNION ALL SELECT connection, connection, 0, NULL, NULL, NULL, NULL, NULL, NULL "
             "FROM _tavro_connector_secrets "
             "WHERE connector=?1 AND connection NOT IN (SELECT connection FROM _tavro_connections WHERE connector=?1) "
             "ORDER BY 1",
             connector)) {
        connections.push_back({row.text(0), row.text(1), row.integer(2) != 0, row.maybe_text(3)});
        // A null `checked_at` means that no check is recorded, so `last_check` stays empty rather
        // than looking like a failure.
        if (!row.is_null(4))
            connections.back().last_check = {row.text(4), row.integer(5) != 0, row.text(6), row.integer(8) != 0};
        connections.back().sign_in_refusal = row.maybe_text(7);
    }
    return connections;
}

std::vector<StoredConnection> connections_of(db::Connection& db, std::string_view connector) {
    auto connections = stored_connections(db, connector);
    if (connections.empty()) connections.push_back({kDefaultConnection, kDefaultConnection});
    return connections;
}

std::vector<std::string> connection_codes(db::Connection& db, std::string_view connector) {
    std::vector<std::string> codes;
    for (auto& connection : connections_of(db, connector)) codes.push_back(std::move(connection.code));
    return codes;
}

bool is_accepted_connection(db::Connection& db, std::string_view connector, std::string_view connection) {
    // A connection without a row, or with a null `check_ok`, does not match and counts as not
    // accepted.
    return db.count("SELECT count(*) FROM _tavro_connections WHERE connector=? AND connection=? AND check_ok=1",
                    connector, connection) > 0;
}

std::optional<std::string> sign_in_refusal(db::Connection& db, std::string_view connector,
                                           std::string_view connection) {
    return db.find<std::string>("SELECT sign_in_refusal FROM _tavro_connections WHERE connector=? AND connection=?",
                                connector, connection);
}

std::vector<std::string> failed_connection_checks(db::Connection& db) {
    // The refusal text takes precedence over the check detail, so a connection with both yields
    // one entry.
    return db.texts(
        "SELECT coalesce(sign_in_refusal, "
        "format('the last check of connection ''%s'' of ''%s'': %s', connection, connector, check_detail)) "
        "FROM _tavro_connections WHERE sign_in_refusal IS NOT NULL OR check_ok=0 ORDER BY connector, connection");
}

// The list must not be empty, since `front()` is the fallback. The result refers into the caller's
// vector and must not outlive it.
const StoredConnection& default_among(const std::vector<StoredConnection>& connections) {
    const auto marked = std::ranges::find_if(connections, &StoredConnection::marked_default);
    return marked == connections.end() ? connections.front() : *marked;
}

std::string default_connection(db::Connection& db, std::string_view connector) {
    const auto connections = connections_of(db, connector);
    return default_among(connections).code;
}

// Separate passes give a code precedence over a label, whatever the list order. With code "a"
// labelled "Sales" and another code "sales", the text "Sales" gives "sales". A connection whose
// own code or label is "default" also wins over the marked one. Unknown text comes back unchanged,
// so `require_connection` is what refuses it.
std::string resolve_connection(db::Connection& db, std::string_view connector, std::string_view given) {
    const auto connections = connections_of(db, connector);
    const auto wanted = lower(given);
    for (const auto& connection : connections)
        if (connection.code == given) return connection.code;
    for (const auto& connection : connections)
        if (lower(connection.code) == wanted) return connection.code;
    for (const auto& connection : connections)
        if (lower(connection.label) == wanted) return connection.code;
    if (wanted.empty() || wanted == kDefaultConnection) return default_among(connections).code;
    return std::string(given);
}

// Accents go before the other characters are replaced, or each combining mark would turn into an
// underscore. "Été & Co." becomes "Ete & Co.", then "Ete_Co_", and finally "Ete_Co". A label of
// "&" becomes "_" and ends up empty.
std::string code_of_label(std::string_view label) {
    constexpr std::pair<std::string_view, std::string_view> kLigatures[] = {
        {"œ", "oe"}, {"Œ", "OE"}, {"æ", "ae"}, {"ß", "ss"}};
    UErrorCode status = U_ZERO_ERROR;
    std::string code;
    icu::StringByteSink<std::string> sink(&code);
    icu::Normalizer2::getNFDInstance(status)->normalizeUTF8(0, label, sink, nullptr, status);
    RE2::GlobalReplace(&code, R"([\x{300}-\x{36F}])", "");
    for (const auto& [ligature, letters] : kLigatures) code = replace_all(code, ligature, letters);
    RE2::GlobalReplace(&code, "[^A-Za-z0-9]+", "_");
    // Runs were collapsed before, so at most one underscore leads. The length limit applies after
    // it is skipped.
    code = code.substr(code.starts_with('_') ? 1 : 0, kLongestConnectionCode);
    if (code.ends_with('_')) code.pop_back();
    return code;
}

// Compares codes only, unlike `resolve_connection`, which also accepts labels.
std::string code_as_stored(db::Connection& db, std::string_view connector, std::string_view code) {
    for (const auto& stored : stored_connections(db, connector))
        if (ascii_lower(stored.code) == ascii_lower(code)) return stored.code;
    return std::string(code);
}

std::string no_connection_text(std::string_view connector, std::string_view connection) {
    return fmt::format("no connection '{}' on {}", connection, connector);
}

void require_connection(db::Connection& db, std::string_view connector, std::string_view connection) {
    // "default" passes for a connector with nothing stored, because `connection_codes` supplies
    // it.
    if (!contains(connection_codes(db, connector), connection)) throw Error(no_connection_text(connector, connection));
}

void check_connection_name(std::string_view name) {
    // A non-empty result of `code_of_label` meets these conditions; the empty one is refused here.
    if (name.empty() || name.size() > kLongestConnectionCode || !only_alnum_or(name, "_"))
        throw Error("connection name: a-z, 0-9, _");
}

// With nothing stored, the secrets are looked up under "default".
std::vector<std::string> missing_in_default_connection(db::Connection& db, const Connector& connector) {
    return missing_secrets(connector.spec,
                           connection_secrets(db, connector.name, default_connection(db, connector.name)));
}

}  // namespace tavro
