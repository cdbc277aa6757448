#include <fmt/format.h>

#include "builder/builder.h"
#include "builder/change_signal.h"
#include "builder/ops.h"
#include "builder/reports.h"
#include "builder/tasks.h"
#include "builder/texts.h"

namespace tavro {

namespace {

// So many waits in a row without an answer pause the session, so that no agent calls for ever.
constexpr std::int64_t kMostWaits = 6;

bool has_something_for_the_agent(const BuilderSession& session) {
    return session.phase().is_agents_turn() || session.is_in("done");
}

void resume(db::Connection&, BuilderSession& session) {
    session.polls = 0;
    session.state["paused"] = false;
}

// The person may have answered at the last moment, so the phase is looked at again here.
void count_empty_wait(db::Connection&, BuilderSession& session) {
    if (has_something_for_the_agent(session) || ++session.polls < kMostWaits) return;
    session.polls = 0;
    session.state["paused"] = true;
}

// Gives the session as soon as it has something for the agent, else when the wait has ended and was counted.
BuilderSession wait_for_the_person(const BuilderCall& call, const std::string& id) {
    const auto deadline = deadline_after(call.wait);
    // The watch begins before the first read, so that a change between a read and the wait still wakes this call.
    BuilderSignal::Watch watch(call.signal, id);
    for (bool changed = true; changed;) {
        if (auto session = builder_session_read(call, id); has_something_for_the_agent(session)) return session;
        changed = watch.wait(deadline, call.stop);
        store_builder_agent_seen(call.caller.store, id);
    }
    return builder_session_change(call, id, count_empty_wait);
}

Json answer_to_op(const BuilderSession& session, std::string_view op, Json result) {
    const auto phase = session.phase();
    const auto reminder = fmt::format(
        "You are on the task {}: act again with `do`, or call connector_builder_step with `report` when it is "
        "finished.",
        json_text(phase.is_agents_turn() ? Json(phase.task) : Json()));
    return {{"session", session.id},
            {"status", "task"},
            {"result", {{"op", op}, {"result", std::move(result)}}},
            {"reminder", reminder},
            {"next", builder_next_call(session)}};
}

// The screen shows itself by asking for the session, which a chat program without MCP Apps never does.
Json answer_without_screen(Store& store, const BuilderSession& session) {
    auto answer = builder_next_step(store, session, builder_text("no_screen"));
    answer["next"] = {{"tool", "workspace_guide"}, {"arguments", {{"topic", "connectors"}}}};
    return answer;
}

Json answer_to_empty_wait(Store& store, const BuilderSession& session) {
    if (!session.view().flag("has_screen")) return answer_without_screen(store, session);
    if (session.view().flag("paused")) {
        return {{"session", session.id},
                {"status", "paused"},
                {"message",
                 "The person has not answered yet. STOP calling tools now. Tell them in one sentence: choose in the "
                 "connector screen, then write \"continue the session\" here and you will go on. When they do, call "
                 "connector_builder_step again with this session."},
                {"next", builder_next_call(session)}};
    }
    return builder_next_step(
        store, session,
        fmt::format("The person has not answered yet (wait {} of {}). Call connector_builder_step again, with the same "
                    "session and no report. Do not write anything to the person meanwhile.",
                    session.polls, kMostWaits));
}

}  // namespace

Json builder_step(const BuilderCall& call, JsonView arguments) {
    const auto session = builder_session_read(call, arguments.text("session"));
    store_builder_agent_seen(call.caller.store, session.id);

    const auto action = arguments["do"], report = arguments["report"];
    const bool acts = action.json().is_object(), reports = report.json().is_object();
    auto result = acts ? builder_op(call, session, action) : Json();
    if (session.view().flag("paused")) builder_session_change(call, session.id, resume);
    if (acts && !reports) return answer_to_op(session, action.text("op"), std::move(result));

    const auto reply = reports ? builder_advance(call, session.id, report) : std::nullopt;
    const auto now = wait_for_the_person(call, session.id);
    if (has_something_for_the_agent(now)) return builder_next_step(call.caller.store, now, reply);
    return answer_to_empty_wait(call.caller.store, now);
}

}  // namespace tavro
