#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "builder/builder.h"
#include "builder/phases.h"

// The builder's sessions, as they are stored in `_tavro_builder`.
namespace tavro {

struct BuilderSession {
    std::string id;
    std::string mode;  // "create" or "modify"
    std::string connector;
    std::string name;  // of the provider, as it writes it itself
    std::string domain;
    std::string docs_url = {};
    std::optional<std::string> logo = {};  // a `data:` address
    std::string created_by = {};
    std::int64_t polls = 0;       // the waits in a row that the person did not answer
    Json state = Json::object();  // always an object; empty when the stored one is damaged

    JsonView view() const { return state; }
    BuilderPhase phase() const { return builder_phase(view().text("phase")); }
    bool is_in(std::string_view phase) const { return view().text("phase") == phase; }
    bool modifies() const { return mode == "modify"; }
    // Known once the agent has waited for the person and no screen had asked for the session until then.
    bool lacks_screen() const { return !view().flag("has_screen", /*fallback=*/true); }
    // The kind of the agent's task; empty while the person acts on the screen. Where there is none, the agent asks them
    // in the chat instead, and the task is named after the phase.
    std::string_view task() const;
    // For sentences that say what the task is.
    std::string_view task_or_waiting() const { return task().empty() ? "waiting for the person" : task(); }
    // A secret that proves wrong can be typed again in the later phases.
    bool takes_secrets() const { return is_in("secrets") || is_in("verify") || is_in("done"); }

    // Adds a line to the log that the screen shows, which keeps the last 30.
    void log(std::string line);
    // Those of the entities that are done.
    std::vector<std::string> built_streams() const;
    // The person's demonstration of the site. Refuses before they have opened it.
    std::string learn_id() const;
};

// The stream of an entry of `entity_status`, once that is done.
std::optional<std::string> built_stream(JsonView status);

void builder_session_create(const BuilderCall& call, const BuilderSession& session);

// Refuses an unknown id, the session of another person, and one whose connector reads what the person may not see.
BuilderSession builder_session_read(const BuilderCall& call, std::string_view id);

// The one way to change a session: reads, changes and writes it in one transaction, wakes those who wait for it, and
// gives it as it is now. The change holds the writer, so it neither waits nor uses the network. If it throws, nothing
// is written.
using SessionChange = std::function<void(db::Connection& db, BuilderSession& session)>;
BuilderSession builder_session_change(const BuilderCall& call, std::string_view id, const SessionChange& change);
// The same for every session of a connector, whoever opened it.
void builder_sessions_change(Store& store, BuilderSignal& signal, std::string_view connector,
                             const SessionChange& change);

// Notes that the agent is there. Never fails and never waits for the writer.
void record_agent_seen(Store& store, const std::string& id);

// The whole seconds since then.
std::optional<std::int64_t> agent_idle_seconds(db::Connection& db, std::string_view id);

}  // namespace tavro
