#include <fmt/format.h>

#include "builder/builder.h"
#include "builder/change_signal.h"
#include "builder/turns.h"

namespace tavro {

namespace {

// So many waits in a row without an answer pause the session, so that no agent calls for ever.
constexpr std::int64_t kMostWaits = 6;

// The secrets come from the person alone, also where the agent has to ask for them in the chat.
bool awaits_person(const BuilderSession& session) {
    return session.is_in("secrets") || (session.task().empty() && !session.is_in("done"));
}

void resume(db::Connection&, BuilderSession& session) {
    session.polls = 0;
    session.state["paused"] = false;
}

// The person may have answered at the last moment, so the phase is looked at again here. A screen shows itself by
// asking for the session, so the first empty wait also tells that there is none. After a pause the person may go on in
// another chat program, so the screen has to show itself again.
void count_empty_wait(db::Connection&, BuilderSession& session) {
    if (!awaits_person(session)) return;
    if (!session.view().has("has_screen")) {
        session.state["has_screen"] = false;
        return;
    }
    if (++session.polls < kMostWaits) return;
    session.polls = 0;
    session.state["paused"] = true;
    if (!session.lacks_screen()) session.state.erase("has_screen");
}

// Gives the session as soon as it has something for the agent, else when the wait has ended and was counted.
BuilderSession wait_for_the_person(const BuilderCall& call, const std::string& id) {
    const auto deadline = deadline_after(call.wait);
    for (bool changed = true; changed;) {
        const auto changes = call.signal.changes();
        if (auto session = builder_session_read(call, id); !awaits_person(session)) return session;
        changed = call.signal.wait_for_more(changes, deadline, call.stop);
        record_agent_seen(call.caller.store, id);
    }
    return builder_session_change(call, id, count_empty_wait);
}

Json answer_to_op(const BuilderSession& session, std::string_view op, Json result) {
    const auto task = session.task();
    const auto reminder = fmt::format(
        "You are on the task {}: act again with `do`, or call connector_builder_step with `report` when it is "
        "finished.",
        json_text(task.empty() ? Json() : Json(task)));
    return {{"session", session.id},
            {"status", "task"},
            {"result", {{"op", op}, {"result", std::move(result)}}},
            {"reminder", reminder},
            {"next", builder_next_call(session)}};
}

Json answer_to_empty_wait(Store& store, const BuilderSession& session) {
    if (session.view().flag("paused")) {
        const auto* act = session.lacks_screen() ? "type the secrets in the console" : "choose in the connector screen";
        return {{"session", session.id},
                {"status", "paused"},
                {"message",
                 fmt::format("The person has not answered yet. STOP calling tools now. Tell them in one sentence: {}, "
                             "then write \"continue the session\" here and you will go on. When they do, call "
                             "connector_builder_step again with this session.",
                             act)},
                {"next", builder_next_call(session)}};
    }
    const auto* meanwhile = session.lacks_screen()
                                ? "If you have not told the person yet what to type where, do so first."
                                : "Do not write anything to the person meanwhile.";
    return builder_next_step(
        store, session,
        fmt::format("The person has not answered yet (wait {} of {}). Call connector_builder_step again, with the same "
                    "session and no report. {}",
                    session.polls, kMostWaits, meanwhile));
}

}  // namespace

Json builder_step(const BuilderCall& call, JsonView arguments) {
    auto& store = call.caller.store;
    auto session = builder_session_read(call, arguments.text("session"));
    record_agent_seen(store, session.id);

    const auto action = arguments["do"], report = arguments["report"];
    const bool acts = action.json().is_object(), reports = report.json().is_object();
    auto result = acts ? builder_op(call, session, action) : Json();
    if (session.view().flag("paused")) builder_session_change(call, session.id, resume);
    if (acts) session = builder_session_read(call, session.id);
    if (acts && !reports) return answer_to_op(session, action.text("op"), std::move(result));
    const auto reply = reports ? builder_advance(call, session, report) : std::nullopt;
    // Without a screen it is the agent who tells the person what is asked of them, before it waits.
    const bool tells_person = reports && session.lacks_screen();
    const auto now = tells_person ? builder_session_read(call, session.id) : wait_for_the_person(call, session.id);
    if (tells_person || !awaits_person(now)) return builder_next_step(store, now, reply);
    return answer_to_empty_wait(store, now);
}

}  // namespace tavro
