#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "definitions/connector.h"

// Which connections a connector has. A connection is one account at the provider; it exists through a row of its own or
// through stored secrets.
namespace tavro {

// The one connection of a connector that has no other.
inline constexpr const char* kDefaultConnection = "default";

struct ConnectionCheck {
    std::string at;
    bool ok;
    std::string detail;
    bool refused;  // the provider does not accept the secrets; any other failure says nothing of them
};

struct StoredConnection {
    std::string code;
    std::string label;  // the code where none was given
    bool marked_default = false;
    std::optional<std::string> auth_kind = {};  // of the definition, when its secrets were entered
    std::optional<ConnectionCheck> last_check = {};
    std::optional<std::string> sign_in_refusal = {};
};

// By code. Empty when none is stored.
std::vector<StoredConnection> stored_connections(db::Connection& db, std::string_view connector);

// By code. Just "default" when none is stored.
std::vector<StoredConnection> connections_of(db::Connection& db, std::string_view connector);
std::vector<std::string> connection_codes(db::Connection& db, std::string_view connector);

// Whether the provider has accepted the connection's secrets since they were entered.
bool is_accepted_connection(db::Connection& db, std::string_view connector, std::string_view connection);

// What a person has to do after the provider refused the connection's sign-in. While it stands, nothing signs in.
std::optional<std::string> sign_in_refusal(db::Connection& db, std::string_view connector, std::string_view connection);
// For the health report: each connection whose last check failed, with the reason. A refused sign-in is one too.
std::vector<std::string> failed_connection_checks(db::Connection& db);

// The one that is marked, else the first. The list is one of `connections_of`.
const StoredConnection& default_among(const std::vector<StoredConnection>& connections);
std::string default_connection(db::Connection& db, std::string_view connector);

// The code that a caller means: a code, else a code or label in any case, else the default for "default" and the empty
// text, else the text as given.
std::string resolve_connection(db::Connection& db, std::string_view connector, std::string_view given);

inline constexpr std::size_t kLongestConnectionCode = 41;

// The code that a label asks for: "Cœur d'équipe (Nord)" gives "Coeur_d_equipe_Nord". Empty when the label has no
// letter or digit that a code can hold. The desktop window shows this code while the label is typed, by a rule of its
// own in apps/desktop/ui/connections.js; one table in tests/window tests both.
std::string code_of_label(std::string_view label);

// The stored code that differs from `code` in letter case at most, else `code` itself. Agents may name a code in any
// case, so two connections of one connector must differ by more than that.
std::string code_as_stored(db::Connection& db, std::string_view connector, std::string_view code);

// "no connection '<connection>' on <connector>"
std::string no_connection_text(std::string_view connector, std::string_view connection);
// Refuses with that text a code that is not among `connection_codes`.
void require_connection(db::Connection& db, std::string_view connector, std::string_view connection);

// Refuses what is not 1 to 41 of a-z in either case, 0-9 and "_".
void check_connection_name(std::string_view name);

// The `missing_secrets` of the default connection.
std::vector<std::string> missing_in_default_connection(db::Connection& db, const Connector& connector);

}  // namespace tavro
