#include "builder/ops.h"

#include <fmt/format.h>

#include <array>

#include "base/error.h"
#include "base/text.h"
#include "builder/texts.h"
#include "connectors/connections.h"
#include "connectors/definitions.h"
#include "connectors/templates.h"
#include "guide/guide.h"
#include "provider/providers.h"
#include "provider/single_call.h"
#include "runs/replay.h"
#include "runs/run_jobs.h"
#include "site_learning/site_learn.h"

namespace tavro {

namespace {

struct OpCall : BuilderCall {
    const BuilderSession& session;
    JsonView args;

    LiveConnectors& live() const { return runs.providers.connectors; }
    std::string connection() const {
        return resolve_connection(*store_reader(caller.store), session.connector, kDefaultConnection);
    }
};

Json read_guide(const OpCall& call) {
    const std::vector<std::string> topics = {"connectors", "modeling", "sealed", "sync", "writes"};
    const auto topic = call.args.maybe_text("topic").value_or(topics.front());
    if (!contains(topics, topic)) throw Error("`topic`: " + join(topics, " | "));
    return workspace_guide(topic, call.why_required);
}

Json scaffold(const OpCall& call) { return connector_scaffold(call.caller.person, call.args.text("template")); }

Json define(const OpCall& call) {
    const auto spec = call.args["spec"];
    const auto kind = sign_in_kind(spec);
    if (kind == SignInKind::mcp_oauth)
        throw Error("auth.kind mcp_oauth is made by the person in the Tavro window: you cannot create it");
    if (kind != SignInKind::none && !is_mcp_connector(spec) && !spec.has("auth_check"))
        throw Error(builder_text("auth_check_needed"));
    return connector_define(call.live(), call.caller, call.session.connector, spec.json(),
                            call.args.text("description"), call.stop);
}

Json set_stream(const OpCall& call) {
    return connector_stream_set(call.live(), call.caller, call.session.connector, call.args.json("stream"), call.stop);
}

Json remove_stream(const OpCall& call) {
    return connector_stream_remove(call.live(), call.caller, call.session.connector, call.args.text("stream"),
                                   call.stop);
}

Json test_stream(const OpCall& call) {
    return connector_test(call.caller,
                          {.connector = call.session.connector,
                           .stream = call.args.text("stream"),
                           .fixtures = call.args.object("fixtures"),
                           .cursor = call.args.maybe_text("cursor"),
                           .computing_time = call.runs.providers.settings.computing_time},
                          call.stop);
}

Json dry_run(const OpCall& call) {
    return connector_run(
        call.runs, call.caller,
        {.key = {call.session.connector, call.args.text("stream"), call.connection()}, .dry_run = true});
}

Json read_provider(const OpCall& call) {
    const SingleCall request{.connector = call.session.connector,
                             .connection = call.connection(),
                             .method = "GET",
                             .path = call.args.text("path"),
                             .query = call.args.json("query"),
                             .body = nullptr};
    return connector_call(call.runs.providers, call.caller, request, call.stop);
}

Json follow_site(const OpCall& call) {
    return site_learn_status(call.hub, call.caller.person.email, call.session.learn_id(), true, call.stop);
}

template <Json (*operation)(BrowserHub&, const std::string&, const std::string&, JsonView)>
Json on_demonstration(const OpCall& call) {
    return operation(call.hub, call.caller.person.email, call.session.learn_id(), call.args);
}

Json try_site(const OpCall& call) {
    return site_learn_try(call.hub, call.caller.person.email, call.session.learn_id(), call.args, call.stop);
}

struct Op {
    std::string_view name;
    Json (*run)(const OpCall&);
    std::array<std::string_view, 3> phases = {};  // that allow it; none named: all but "done"
    std::string_view reason = {};                 // why the others don't
};

constexpr std::array<std::string_view, 3> kBuilding = {"build", "verify", "site_build"};
constexpr std::array<std::string_view, 3> kOnSite = {"learn", "site_build"};
constexpr std::string_view kSiteReason =
    "the demonstration is followed while the person shows the site, and tried once they pressed Done";

// clang-format off
constexpr Op kOps[] = {
    {"guide", read_guide},
    {"scaffold", scaffold},
    {"define", define, kBuilding, "the connector is created while a stream is built"},
    {"stream_set", set_stream, kBuilding, "a stream is saved while it is built or fixed"},
    {"stream_remove", remove_stream, kBuilding, "a stream is removed while the connector is built or fixed"},
    {"test", test_stream, kBuilding, "a stream is tested while it is built or fixed"},
    {"run", dry_run, {"verify", "site_build"}, "a dry run needs the access the person types in the screen"},
    {"call", read_provider, {"verify"}, "a read of the API needs the access the person types in the screen"},
    {"site_status", follow_site, kOnSite, kSiteReason},
    {"site_calls", on_demonstration<site_learn_calls>, kOnSite, kSiteReason},
    {"site_call", on_demonstration<site_learn_call>, kOnSite, kSiteReason},
    {"site_note", on_demonstration<site_learn_note>, kOnSite, kSiteReason},
    {"site_try", try_site, {"site_build"}, kSiteReason},
};
// clang-format on

const Op& op_named(std::string_view name) {
    constexpr std::string_view kList =
        "guide | scaffold | define | stream_set | stream_remove | test | run | call (a site: site_status | site_calls "
        "| site_call | site_note | site_try)";
    if (name.empty()) throw Error(fmt::format("`do` needs an `op`: {}", kList));
    const auto op = std::ranges::find(kOps, name, &Op::name);
    if (op == std::end(kOps)) throw Error(fmt::format("unknown op '{}': {}", name, kList));
    return *op;
}

void builder_op_gate(const Op& op, const BuilderPhase& phase) {
    if (op.phases.front().empty()) {
        if (phase.name == "done") throw Error("the session is over");
    } else if (phase.name.empty() || std::ranges::count(op.phases, phase.name) == 0) {
        throw Error(fmt::format("`{}` is not available now: {} (the task is '{}')", op.name, op.reason,
                                phase.task_or_waiting()));
    }
}

}  // namespace

Json builder_op(const BuilderCall& call, const BuilderSession& session, JsonView action) {
    const Op& op = op_named(action.text("op"));
    if (op.name == "define" && session.modifies()) {
        throw Error(
            fmt::format("the connector '{}' exists: add or replace one stream with `stream_set` (a `define` would "
                        "replace the whole connector)",
                        session.connector));
    }
    builder_op_gate(op, session.phase());
    return op.run({call, session, action});
}

}  // namespace tavro
