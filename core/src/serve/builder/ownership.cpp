/*
 * Settles whether a session may define its connector as a whole or has to change one that exists.
 * The mark of ownership is the list "saved_streams" in the session's state: `note_saved_streams`
 * writes it, and the other functions read it to tell the session's own work from that of others. A
 * session without the mark that finds its connector stored is turned into a modifying one, and
 * definitions are checked for streams they would drop.
 */
#include "builder/ownership.h"

#include <fmt/format.h>

#include "base/error.h"
#include "base/json_view.h"
#include "base/text.h"
#include "builder/built_connector.h"
#include "connectors/definition_changes.h"
#include "definitions/whole_sight.h"

namespace tavro {

namespace {

constexpr std::string_view kSavedStreams = "saved_streams";

bool has_created_connector(const BuilderSession& session) { return session.view().has(kSavedStreams); }

}  // namespace

void turn_into_change(BuilderSession& session, const Connector& connector) {
    session.mode = "modify";
    session.state["auth_choice"] = {{"kind", "(unchanged)"}, {"label", "Keeping the current authentication"}};
    session.state["existing_streams"] = stream_names(connector.spec);
    // The sign-in is settled by now, so the two authentication phases are skipped. A session in
    // another phase stays where it is.
    if (session.is_in("auth_methods") || session.is_in("auth_choice")) session.state["phase"] = "entities";
}

std::optional<BuilderSession> join_connector_of_others(const BuilderCall& call, const BuilderSession& session) {
    // A session that modifies, is done or has saved streams has nothing to join, so the store is
    // not read for it.
    if (session.modifies() || session.is_in("done") || has_created_connector(session)) return std::nullopt;
    const auto connector = built_connector(*store_reader(call.caller.store), session.connector);
    if (!connector) return std::nullopt;
    require_connector_whole(definition_sight(call.caller), *connector);
    return builder_session_change(call, session.id, [&](db::Connection&, BuilderSession& joining) {
        turn_into_change(joining, *connector);
        joining.log("Somebody else has created " + joining.connector + ": changing it");
    });
}

void note_saved_streams(BuilderSession& session, const std::vector<std::string>& names) {
    auto saved = session.view().texts(kSavedStreams);
    for (const auto& name : names)
        if (!contains(saved, name)) saved.push_back(name);
    session.state[kSavedStreams] = std::move(saved);
    // What was built and removed is built again, and only an entry that was built names a stream.
    for (auto& status : session.state["entity_status"]) {
        const auto stream = JsonView(status).maybe_text("stream");
        if (stream && contains(names, *stream)) status.update({{"state", "done"}, {"note", ""}});
    }
}

std::int64_t replaceable_version(const BuilderSession& session, const Connector& stored) {
    // With a stored spec at version 7, a session that has saved streams gets 7, and one that has
    // not gets `kNoVersion`.
    const bool is_free = stored.spec.is_null() || has_created_connector(session);
    return is_free ? stored.version : kNoVersion;
}

void refuse_loss_of_streams(const BuilderSession& session, const Connector& stored, const ConnectorSpec& spec) {
    // With a, b and c stored, a definition of a alone from a session that saved b is refused
    // because of c. Its own b may go.
    const auto kept = stream_names(spec), own = session.view().texts(kSavedStreams);
    std::vector<std::string> lost;
    for (const auto& name : stream_names(stored.spec))
        if (!contains(kept, name) && !contains(own, name)) lost.push_back(name);
    if (lost.empty()) return;
    throw Error(
        fmt::format("this definition would remove what others have added to '{}': put the streams {} into it as well "
                    "(`connector_get` shows them), or change single streams with `stream_set`",
                    session.connector, join(lost, ", ")));
}

}  // namespace tavro
