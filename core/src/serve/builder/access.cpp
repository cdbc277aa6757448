/*
 * Moves a builder session between the phases `secrets` and `verify` as the secrets of its
 * connector come in, and finds out whether the provider refuses them. Storing secrets runs
 * `go_on_with_new_secrets` on the sessions of that connector, which decides by the same check that
 * is used once the streams are built.
 */
#include "builder/access.h"

#include "builder/built_connector.h"
#include "connections/connections.h"
#include "provider/connection_check.h"

namespace tavro {

namespace {

void go_on_with_new_secrets(db::Connection& db, BuilderSession& session) {
    if (!session.is_in("secrets") && !session.is_in("verify")) return;
    // What the last check said was about the secrets before.
    session.state["verify"] = nullptr;
    if (!session.is_in("secrets")) return;
    // Secrets may come one at a time: while one is still missing the phase stays `secrets`, and
    // the session neither logs nor leaves its pause.
    check_or_ask_for_secrets(db, session);
    if (session.is_in("secrets")) return;
    session.log("Access saved");
    session.state["paused"] = false;
}

}  // namespace

std::string builder_connection(Store& store, const BuilderSession& session) {
    return default_connection(*store_reader(store), session.connector);
}

void check_or_ask_for_secrets(db::Connection& db, BuilderSession& session) {
    session.state["phase"] = builder_secrets_complete(db, session.connector) ? "verify" : "secrets";
}

void builder_secrets_stored(Store& store, BuilderSignal& signal, std::string_view connector) {
    builder_sessions_change(store, signal, connector, go_on_with_new_secrets);
}

std::optional<ConnectionSnapshot> refused_connection(const BuilderCall& call, const BuilderSession& session) {
    auto& store = call.caller.store;
    const auto connector = built_connector(*store_reader(store), session.connector);
    // A sign-in that a person finishes in the console is asked for by the task of the check itself.
    if (!connector || connector->spec.secrets.empty() || needs_authorization(connector->spec)) return std::nullopt;
    auto connection = read_connection(store, session.connector, builder_connection(store, session));
    // A connection that does not exist counts as not refused, and `&&` then spares the question to
    // the provider.
    const bool is_refused =
        connection.exists &&
        check_sign_in(call.runs.providers, store, connection, call.caller.person.email, call.stop).is_refused();
    return is_refused ? std::optional(std::move(connection)) : std::nullopt;
}

}  // namespace tavro
