#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "catalog/connector_spec.h"
#include "db/connection.h"
#include "store/store.h"

// A stored connector, and what its specification says.
namespace tavro {

struct Connector {
    std::string name;
    std::int64_t version = 0;  // rises with every change
    ConnectorSpec spec;        // as validate_connector_spec gave it
    std::string description;
};

// 1 to 41 characters: a lower-case letter, then a-z, 0-9 or "_". Streams, secrets and parameters are named so too.
bool is_connector_name(std::string_view name);

// The runs of ASCII letters and digits in the lower-cased text, joined by "_". Names are made from it.
std::string ascii_words(std::string_view text);

// Names of streams, secrets or columns as a refusal lists them: ["a", "b"].
std::string quoted_names(const std::vector<std::string>& names);

// Absent when there is none. A stored text that is no JSON gives a null specification, so that it can be replaced.
std::optional<Connector> find_connector(db::Connection& db, std::string_view name);
// Refuses with "unknown connector '<name>': `connector_list`", and a stored text that is no JSON.
Connector load_connector(db::Connection& db, std::string_view name);
Connector load_connector(Store& store, std::string_view name);
// By name. A connector whose stored text is no JSON has a null specification, so that it spoils no list.
std::vector<Connector> all_connectors(db::Connection& db);

// Whether the connector reads a remote MCP server; any other reads a web API.
bool is_mcp_connector(const ConnectorSpec& spec);

// Null when there is none.
const StreamSpec* find_stream(const ConnectorSpec& spec, std::string_view name);
// Refuses with "unknown stream '<name>': <the quoted stream names>".
const StreamSpec& stream_by_name(const ConnectorSpec& spec, std::string_view name);
std::vector<std::string> stream_names(const ConnectorSpec& spec);

// How a connector signs in at its provider: `auth.kind`.
enum class SignInKind { none, bearer, header, query, basic, login_exchange, oauth2, session, mcp_oauth };
std::string_view sign_in_word(SignInKind kind);
// A specification without `auth`, or with an unknown kind, signs in nowhere.
SignInKind sign_in_kind(const ConnectorSpec& spec);

// Whether the connector reaches a site as a person's browser does, with the session that they share.
bool uses_session(const ConnectorSpec& spec);

// Whether a person must sign in at the provider.
bool needs_authorization(const ConnectorSpec& spec);

// Where a person signs in to a remote MCP server. Only the desktop application has the window.
inline constexpr std::string_view kServerSignInPlace =
    "in the Tavro window (Connectors) or, without it, as docs/remote-servers.md shows";

// A client secret beside a person's sign-in: the clients of many providers have none.
bool is_optional_secret(const ConnectorSpec& spec, std::string_view secret);
// The secrets that `auth` names and a person has to enter. A session needs none: a browser shares it.
std::vector<std::string> needed_secrets(const ConnectorSpec& spec);

// The value at a dotted path: members by name, items of arrays by their index. Null when a step finds nothing.
const Json* json_at_path(const Json& value, std::string_view path);

}  // namespace tavro
