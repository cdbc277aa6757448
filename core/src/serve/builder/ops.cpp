/*
 * Carries out what the agent asks for with `do` in a builder session. `builder_op` finds the op in
 * a table, checks that the session's phase allows it, has the arguments checked for the tool
 * behind it, and runs it for the session's own connector. Ops that change the connector do so
 * first and then note the outcome in the session, so a failed change leaves the session as it was.
 * The phases and reasons in the table are both what the gate enforces and what the agent reads
 * when it is refused.
 */
#include "builder/turns.h"

#include <fmt/format.h>

#include <array>

#include "base/error.h"
#include "base/text.h"
#include "builder/access.h"
#include "builder/texts.h"
#include "connectors/definition_changes.h"
#include "definitions/templates.h"
#include "definitions/validation.h"
#include "definitions/whole_sight.h"
#include "guide/guide.h"
#include "provider/providers.h"
#include "provider/single_call.h"
#include "runs/replay.h"
#include "runs/run_jobs.h"
#include "site_learning/site_learn.h"

namespace tavro {

namespace {

// `session` is the copy read before the op and is not updated by it; what an op brings about goes
// into the stored session through `note`.
struct OpCall : BuilderCall {
    const BuilderSession& session;
    JsonView args;

    LiveConnectors& live() const { return runs.providers.connectors; }
    // The demonstration holds what the site answered, without any mask.
    std::string demonstration() const {
        // The ops that follow or try a demonstration get its id from here, so none of them gets
        // past this check.
        require_site_whole(caller, "https://" + session.domain);
        return session.learn_id();
    }
    void note(const SessionChange& change) const { builder_session_change(*this, session.id, change); }
};

Json read_guide(const OpCall& call) {
    const std::vector<std::string> topics = {"connectors", "modeling", "sealed", "sync", "writes"};
    const auto topic = call.args.maybe_text("topic").value_or(topics.front());
    if (!contains(topics, topic)) throw Error("`topic`: " + join(topics, " | "));
    return workspace_guide(topic, call.why_required);
}

Json scaffold(const OpCall& call) { return connector_scaffold(call.caller.person, call.args.text("template")); }

// Only a session that has created its connector has these.
constexpr std::string_view kSavedStreams = "saved_streams";

// They count as built again where they had been removed.
void note_saved_streams(BuilderSession& session, const std::vector<std::string>& names) {
    // The list only grows, without duplicates. Even for no names the key is written, and its
    // presence is what `define` looks for.
    auto saved = session.view().texts(kSavedStreams);
    for (const auto& name : names)
        if (!contains(saved, name)) saved.push_back(name);
    session.state[kSavedStreams] = std::move(saved);
    // Only an entry that was built names a stream.
    for (auto& status : session.state["entity_status"]) {
        const auto stream = JsonView(status).maybe_text("stream");
        // An entity whose stream was removed and is saved again turns from `failed` to `done`, and
        // the note about the removal goes.
        if (stream && contains(names, *stream)) status.update({{"state", "done"}, {"note", ""}});
    }
}

// Compares by name what is stored with what the new definition keeps or this session has saved.
// With `contacts` and `deals` stored and `contacts` its own, a definition with only `contacts` is
// refused because of `deals`, while one with only `deals` passes, since a session may drop its own
// streams.
void refuse_loss_of_streams(const BuilderSession& session, const Connector& stored, const ConnectorSpec& spec) {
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

Error belongs_to_others(const BuilderSession& session) {
    return Error(
        fmt::format("the connector '{}' exists: add or replace one stream with `stream_set` (a `define` would "
                    "replace the whole connector)",
                    session.connector));
}

Json define(const OpCall& call) {
    const ConnectorSpec spec(call.session.connector, call.args.json("spec"));
    refuse_mcp_oauth(spec);
    const auto kind = sign_in_kind(spec);
    // MCP connectors and those without a sign-in pass without an `auth_check`; others are stopped
    // before anything is stored.
    if (kind != SignInKind::none && !is_mcp_connector(spec) && !spec.auth_check)
        throw Error(builder_text("auth_check_needed"));
    // An absent connector becomes an empty one, so that the checks below need no case for it: its
    // null spec means there is nothing to take from others.
    const auto stored = find_connector(*store_reader(call.caller.store), call.session.connector).value_or(Connector());
    // Several sessions may build a connector of one name, also for different people. It belongs to the one that creates
    // it, and the others change it, so that none undoes the work of another.
    if (!stored.spec.is_null() && !call.session.view().has(kSavedStreams)) throw belongs_to_others(call.session);
    refuse_loss_of_streams(call.session, stored, spec);
    // The version goes along that the checks above were made against, not one read anew.
    Json answer = connector_define(call.live(), call.caller, call.session.connector, *spec.json,
                                   call.args.text("description"), call.stop, stored.version);
    // Runs only after the definition is stored. The phase is checked on the session handed in, as
    // secrets may have come in meanwhile.
    call.note([&](db::Connection& db, BuilderSession& session) {
        note_saved_streams(session, stream_names(spec));
        // Another way to sign in can need other secrets, or none any more.
        if (session.is_in("secrets") || session.is_in("verify")) check_or_ask_for_secrets(db, session);
    });
    return answer;
}

Json set_stream(const OpCall& call) {
    const Json& stream = call.args.json("stream");
    Json answer = connector_stream_set(call.live(), call.caller, call.session.connector, stream, call.stop);
    call.note([&](db::Connection&, BuilderSession& session) {
        // The name comes from the parsed stream, and an entity built as that stream counts as done
        // again.
        note_saved_streams(session, {read_stream(session.connector, stream).name});
    });
    return answer;
}

Json remove_stream(const OpCall& call) {
    const auto name = call.args.text("stream");
    Json answer = connector_stream_remove(call.live(), call.caller, call.session.connector, name, call.stop);
    call.note([&](db::Connection&, BuilderSession& session) {
        // The entity keeps its stream name, so that saving the stream again finds it in
        // `note_saved_streams`.
        for (auto& status : session.state["entity_status"])
            if (built_stream(status) == name) status.update({{"state", "failed"}, {"note", "Its stream was removed."}});
    });
    return answer;
}

Json test_stream(const OpCall& call) {
    // Allowed from `build` on, before any secrets are asked for, while `run` and `call` wait for a
    // later phase.
    return connector_test(call.runs.providers, call.caller,
                          {.connector = call.session.connector,
                           .stream = call.args.text("stream"),
                           .fixtures = call.args.object("fixtures"),
                           .cursor = call.args.maybe_text("cursor")},
                          call.stop);
}

Json dry_run(const OpCall& call) {
    // The agent cannot turn `dry_run` off: only the stream comes from its arguments.
    return connector_run(
        call.runs, call.caller,
        {.key = {call.session.connector, call.args.text("stream"), builder_connection(call.caller.store, call.session)},
         .dry_run = true},
        call.stop);
}

Json read_provider(const OpCall& call) {
    // Method and body are fixed: the agent chooses path and query, so this op sends nothing but a
    // GET without a body.
    const SingleCall request{.connector = call.session.connector,
                             .connection = builder_connection(call.caller.store, call.session),
                             .method = "GET",
                             .path = call.args.text("path"),
                             .query = call.args.json("query"),
                             .body = nullptr};
    return connector_call(call.runs.providers, call.caller, request, call.stop);
}

Json start_site(const OpCall& call) {
    // With a screen the person starts the demonstration there, through the same
    // `start_demonstration`; this op is for sessions without one.
    if (!call.session.lacks_screen()) throw Error("the person opens the site in the screen");
    const auto learning = start_demonstration(call, call.session);
    return {{"opened", learning.domain}, {"learning", learning.learn_id()}};
}

Json follow_site(const OpCall& call) {
    const auto& caller = call.caller;
    return site_learn_status(call.hub, caller.person.email, caller.store.workspace(), call.demonstration(), true,
                             call.stop);
}

// Gives the three operations of this one signature the form that the op table needs.
// `site_learn_try` also takes the stop token and so has its own function.
template <Json (*operation)(BrowserHub&, const std::string&, const std::string&, JsonView)>
Json on_demonstration(const OpCall& call) {
    return operation(call.hub, call.caller.person.email, call.demonstration(), call.args);
}

Json try_site(const OpCall& call) {
    return site_learn_try(call.hub, call.caller.person.email, call.demonstration(), call.args, call.stop);
}

using Phases = std::array<std::string_view, 4>;

struct Op {
    std::string_view name;
    std::string_view tool;  // for which the op stands, and whose arguments it takes
    Json (*run)(const OpCall&);
    Phases phases = {};            // that allow it; none named: all but "done"
    std::string_view reason = {};  // why the others don't
};

// While the secrets are asked for again, the agent may find that it sends them wrongly.
constexpr Phases kBuilding = {"build", "secrets", "verify", "site_build"};
constexpr Phases kOnSite = {"learn", "site_build"};
constexpr std::string_view kSiteReason =
    "the demonstration is followed while the person shows the site, and tried once they pressed Done";

// clang-format off
constexpr Op kOps[] = {
    {"guide", "workspace_guide", read_guide},
    {"scaffold", "connector_scaffold", scaffold},
    {"define", "connector_define", define, kBuilding, "the connector is created while a stream is built"},
    {"stream_set", "connector_stream_set", set_stream, kBuilding, "a stream is saved while it is built or fixed"},
    {"stream_remove", "connector_stream_remove", remove_stream, kBuilding,
     "a stream is removed while the connector is built or fixed"},
    {"test", "connector_test", test_stream, kBuilding, "a stream is tested while it is built or fixed"},
    {"run", "connector_run", dry_run, {"verify", "site_build"}, "a dry run needs the access that the person types"},
    {"call", "connector_call", read_provider, {"verify"}, "a read of the API needs the access that the person types"},
    {"site_start", "site_learn_start", start_site, {"browser", "learn"}, "the site is opened at its first step"},
    {"site_status", "site_learn_status", follow_site, kOnSite, kSiteReason},
    {"site_calls", "site_learn_calls", on_demonstration<site_learn_calls>, kOnSite, kSiteReason},
    {"site_call", "site_learn_call", on_demonstration<site_learn_call>, kOnSite, kSiteReason},
    {"site_note", "site_learn_note", on_demonstration<site_learn_note>, kOnSite, kSiteReason},
    {"site_try", "site_learn_try", try_site, {"site_build"}, kSiteReason},
};
// clang-format on

const Op& op_named(std::string_view name) {
    constexpr std::string_view kList =
        "guide | scaffold | define | stream_set | stream_remove | test | run | call (a site: site_start | site_status "
        "| site_calls | site_call | site_note | site_try)";
    if (name.empty()) throw Error(fmt::format("`do` needs an `op`: {}", kList));
    const auto op = std::ranges::find(kOps, name, &Op::name);
    if (op == std::end(kOps)) throw Error(fmt::format("unknown op '{}': {}", name, kList));
    return *op;
}

void builder_op_gate(const Op& op, const BuilderSession& session) {
    // An empty phase must be refused apart: `{"verify"}` fills only one of the four places, and
    // the empty rest would match it.
    const auto phase = session.phase().name;
    // Naming no phases leaves the first place empty, as with `guide` and `scaffold`.
    if (op.phases.front().empty()) {
        if (phase == "done") throw Error("the session is over");
    } else if (phase.empty() || std::ranges::count(op.phases, phase) == 0) {
        throw Error(fmt::format("`{}` is not available now: {} (the task is '{}')", op.name, op.reason,
                                session.task_or_waiting()));
    }
}

}  // namespace

Json builder_op(const BuilderCall& call, const BuilderSession& session, JsonView action) {
    const Op& op = op_named(action.text("op"));
    // Comes before the gate, so that a session that modifies is pointed to `stream_set` in
    // whatever phase, instead of being told that `define` is not available now.
    if (op.name == "define" && session.modifies()) throw belongs_to_others(session);
    builder_op_gate(op, session);
    Json arguments = action.json();
    // `op` is the step's own word and no argument of the tool, whose schema the rest is checked
    // against.
    arguments.erase("op");
    call.check_arguments(op.tool, arguments);
    // `arguments` stays alive here while the op views it, with whatever the check made of it.
    return op.run({call, session, arguments});
}

}  // namespace tavro
