/*
 * Loads, changes and saves builder sessions. A BuilderSession is a copy of its row: changing one
 * in hand stores nothing, so a change is passed as a function that runs on a copy read afresh
 * inside the write transaction. After that the signal wakes the agent's waiting call, which reads
 * the session again. The time of the agent's last call has a column of its own and is written
 * aside, without a signal.
 */
#include "builder/sessions.h"

#include <fmt/format.h>

#include "base/error.h"
#include "builder/built_connector.h"
#include "builder/change_signal.h"
#include "definitions/whole_sight.h"

namespace tavro {

namespace {

constexpr std::size_t kMostLogLines = 30;

BuilderSession stored_session(db::Connection& db, std::string_view id) {
    // The columns are read by position, so the SELECT list and the numbers below change together.
    // The loop returns at the first row; reaching the throw means that there was none.
    for (auto& row : db.query("SELECT mode, connector, name, domain, docs_url, logo, created_by, polls, state "
                              "FROM _tavro_builder WHERE id=?",
                              id)) {
        auto state = parse_json(row.view(8));
        return {.id = std::string(id),
                .mode = row.text(0),
                .connector = row.text(1),
                .name = row.text(2),
                .domain = row.text(3),
                .docs_url = row.text(4),
                .logo = row.maybe_text(5),
                .created_by = row.text(6),
                .polls = row.integer(7),
                .state = state && state->is_object() ? std::move(*state) : Json::object()};
    }
    throw Error(fmt::format("no builder session '{}': `connector_builder_open` starts one", id));
}

BuilderSession session_of(db::Connection& db, const Person& person, std::string_view id) {
    auto session = stored_session(db, id);
    if (session.created_by != person.email) throw Error("this builder session belongs to another person");
    return session;
}

// Writes back state, polls and docs_url; a change to another field, such as the name, would not be
// stored. The comparison in the WHERE skips a row that would stay the same, so its updated_at
// stays too.
void apply(const SessionChange& change, db::Connection& db, BuilderSession& session) {
    change(db, session);
    db.run(
        "UPDATE _tavro_builder SET state=?1, polls=?2, docs_url=?3, updated_at=datetime('now') "
        "WHERE id=?4 AND (state, polls, docs_url) <> (?1, ?2, ?3)",
        json_text(session.state), session.polls, session.docs_url, session.id);
}

}  // namespace

std::string_view BuilderSession::task() const {
    const auto now = phase();
    const bool asks_in_chat = lacks_screen() && now.name != "done";
    // A phase without a task of its own passes on its name here, which therefore needs a row in
    // kTasks.
    return now.task.empty() && asks_in_chat ? now.name : now.task;
}

void BuilderSession::log(std::string line) {
    Json lines = view().list("log");
    // With 30 lines stored the oldest goes before the new one comes, so the count stays 30.
    if (lines.size() >= kMostLogLines) lines.erase(0);
    lines.push_back(std::move(line));
    state["log"] = std::move(lines);
}

std::string BuilderSession::learn_id() const {
    auto id = view().text("learn_id");
    if (id.empty()) throw Error("the person has not opened the site yet");
    return id;
}

std::optional<std::string> built_stream(JsonView status) {
    return status.text("state") == "done" ? status.maybe_text("stream") : std::nullopt;
}

std::vector<std::string> BuilderSession::built_streams() const {
    std::vector<std::string> streams;
    for (JsonView status : view().object("entity_status"))
        if (auto stream = built_stream(status)) streams.push_back(std::move(*stream));
    return streams;
}

void builder_session_create(const BuilderCall& call, const BuilderSession& session) {
    with_writer(call.caller.store, call.caller.person.email, [&](db::Connection& db) {
        // docs_url starts empty and polls at 0, whatever the given session holds. claude_at starts
        // at now, so the agent's idle time counts from the opening.
        db.run(
            "INSERT INTO _tavro_builder(id,mode,connector,name,domain,docs_url,logo,created_by,claude_at,polls,state) "
            "VALUES(?,?,?,?,?,'',?,?,unixepoch('now'),0,?)",
            session.id, session.mode, session.connector, session.name, session.domain, session.logo, session.created_by,
            json_text(session.state));
    });
}

// Tasks, refusals and the screen name the connector's tables, columns and counts. The person may have lost the sight of
// them since the session was opened, and somebody else may have made a connector of this name.
BuilderSession builder_session_read(const BuilderCall& call, std::string_view id) {
    const auto sight = definition_sight(call.caller);
    auto db = store_reader(call.caller.store);
    auto session = session_of(*db, call.caller.person, id);
    // A session can exist before its connector does; then there is nothing to check.
    if (const auto connector = built_connector(*db, session.connector)) require_connector_whole(sight, *connector);
    return session;
}

BuilderSession builder_session_change(const BuilderCall& call, std::string_view id, const SessionChange& change) {
    auto changed = with_writer(call.caller.store, call.caller.person.email, [&](db::Connection& db) {
        auto session = session_of(db, call.caller.person, id);
        apply(change, db, session);
        return session;
    });
    // Sent after the transaction, so that whoever wakes reads the new state. A change that throws
    // sends no signal.
    call.signal.notify();
    return changed;
}

void builder_sessions_change(Store& store, BuilderSignal& signal, std::string_view connector,
                             const SessionChange& change) {
    // Looked up with a reader first, so a connector without sessions does not take the writer.
    const auto ids = store_reader(store)->texts("SELECT id FROM _tavro_builder WHERE connector=?", connector);
    if (ids.empty()) return;
    // One transaction for them together: a change that throws for one session undoes it for the
    // others.
    with_writer(store, "system", [&](db::Connection& db) {
        for (const auto& id : ids) {
            auto session = stored_session(db, id);
            apply(change, db, session);
        }
    });
    signal.notify();
}

void record_agent_seen(Store& store, const std::string& id) {
    // Captures the id by value, as the write may run after this function has returned.
    const auto stamp = [id](db::Connection& db) {
        db.run("UPDATE _tavro_builder SET claude_at=unixepoch('now') WHERE id=?", id);
    };
    store.write_aside({.subject = "the agent's call in builder session " + id, .write = stamp, .supersedes = true});
}

std::optional<std::int64_t> agent_idle_seconds(db::Connection& db, std::string_view id) {
    // A row without a stamp counts as 0 seconds idle.
    return db.find<std::int64_t>(
        "SELECT unixepoch('now') - coalesce(claude_at, unixepoch('now')) FROM _tavro_builder WHERE id=?", id);
}

}  // namespace tavro
