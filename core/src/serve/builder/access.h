#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "builder/sessions.h"
#include "connections/connection_snapshot.h"

// The secrets of a session's connector, which a person types on the screen or in the console, and no agent ever sees.
namespace tavro {

class BuilderSignal;

// The connection that a session reads with, and whose secrets the person types: the default one.
std::string builder_connection(Store& store, const BuilderSession& session);

// Once the streams are built: the agent checks them with the secrets, or the person is asked for these first.
void check_or_ask_for_secrets(db::Connection& db, BuilderSession& session);

// Whoever has stored secrets of a connector calls this, so that the sessions that wait for them go on.
void builder_secrets_stored(Store& store, BuilderSignal& signal, std::string_view connector);

// Asks the provider whether it refuses what the person typed, which the agent cannot mend. Gives the refused
// connection.
std::optional<ConnectionSnapshot> refused_connection(const BuilderCall& call, const BuilderSession& session);

}  // namespace tavro
