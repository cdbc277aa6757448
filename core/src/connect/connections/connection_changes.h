#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "connections/connection_snapshot.h"
#include "connections/failures.h"
#include "connections/token_cache.h"
#include "policy/caller.h"

// What a person does with the connections of a connector that they manage (`require_connector_manager`). Each operation
// is one transaction, is audited under the caller's name, and refuses an unknown connector.
namespace tavro {

// Merges the values, an object from declared names to texts, into the connection's secrets. One bad member stores
// nothing. Answers {connector, connection, secrets_set}.
Json connector_secrets_set(TokenCache& tokens, const Caller& caller, std::string_view connector,
                           std::string_view connection, const Json& values);

struct ConnectionForm {
    std::optional<std::string> connection;  // absent: a new one, whose code is made from the label
    std::string label;
    Json values;  // as for `connector_secrets_set`
};

// Adds or renames a connection and stores its secrets. Answers {connector, connection, label, created}.
Json save_connection(TokenCache& tokens, const Caller& caller, std::string_view connector, const ConnectionForm& form);

// Removes the connection with its secrets, cursors and pending sign-ins. The rows that it brought in stay.
Json connection_remove(TokenCache& tokens, const Caller& caller, std::string_view connector,
                       std::string_view connection);

Json connection_set_default(const Caller& caller, std::string_view connector, std::string_view connection);

// Inside a write: deletes the connection with all that is stored for it.
void delete_connection(db::Connection& db, std::string_view connector, std::string_view code);

// Deletes the secrets of all the connector's connections, their check results and its pending OAuth states. The
// connections stay. The caller also drops the tokens (`TokenCache::forget_connector`).
void forget_connector_secrets(db::Connection& db, std::string_view connector);

// The values as secrets. Refuses a name that the connector does not declare, and a text that is too long, or empty
// where the secret is not optional.
ConnectorSecrets checked_secrets(const Connector& connector, const Json& values);

// Inside a write: merges the secrets and notes the kind of sign-in that they are for. A connection that is new leaves
// the default as it is. Gives all secrets that are stored now.
ConnectorSecrets save_entered_secrets(db::Connection& db, const Connector& connector, std::string_view connection,
                                      const ConnectorSecrets& secrets);

// What the provider said of a connection's secrets. It failed when it said nothing of them.
enum class CheckOutcome { accepted, refused, failed };

// These three store nothing when their snapshot is no longer current. A refusal is a failed check too, and what works
// after a failed check ends that.
void record_connection_check(Store& store, const ConnectionSnapshot& checked, CheckOutcome outcome,
                             std::string_view detail);
void record_connection_works(Store& store, const ConnectionSnapshot& proven);
void record_sign_in_refusal(Store& store, const ConnectionSnapshot& refused, std::string_view text, MendedBy mended_by);

// A person has mended the account at the provider: the connection may sign in again after a refusal, and what waits for
// that is done at once, the changes in the outbox and the runs of its schedules.
void record_sign_in_renewal(const Caller& caller, std::string_view connector, std::string_view connection);
// The same for all connections of a connector whose `auth` was changed. An agent may do that, so the refusals that need
// a person stay.
void sign_in_redefined(db::Connection& db, std::string_view connector);

}  // namespace tavro
