/*
 * Turns the arguments of a call into requests to test, run, list or schedule the streams of
 * connectors. Each handler fills one request and returns the operation's answer as it is. The test
 * and the run also pass on the stop token, so that a call given up can end them.
 */
#include "connections/schedules.h"
#include "mcp/tool.h"
#include "runs/replay.h"
#include "runs/run_jobs.h"
#include "runs/run_log.h"
#include "state/server_state.h"

namespace tavro {

namespace {

Json test_stream(ToolCall& call) {
    const auto& args = call.args;
    // Unlike a run, a test names no connection and brings its `fixtures` along in the arguments.
    return connector_test(call.server.providers, call.caller,
                          {.connector = args.text("connector"),
                           .stream = args.text("stream"),
                           .fixtures = args.object("fixtures"),
                           .cursor = args.maybe_text("cursor")},
                          call.cancel);
}

Json start_run(ToolCall& call) {
    const auto& args = call.args;
    // The connection is resolved while the request is being built, so an error thrown there means
    // that no run begins.
    return connector_run(call.server.run_services(), call.caller,
                         {.key = {args.text("connector"), args.text("stream"), connection_argument(call)},
                          .dry_run = args.flag("dry_run"),
                          .advance = args.flag("advance"),
                          .max_pages = args.maybe_count("max_pages")},
                         call.cancel);
}

Json list_runs(ToolCall& call) {
    const auto& args = call.args;
    // An absent filter stays empty here and is not the same as a filter with an empty text.
    return connector_run_list(call.caller,
                              {args.maybe_text("connector"), args.maybe_text("stream"), args.count("limit")});
}

Json schedule_status(ToolCall& call) {
    return connector_schedule_status(call.caller, call.args.maybe_text("connector"));
}

Json schedule_request_enable(ToolCall& call) {
    return connector_schedule_request_enable(call.caller, call.args.text("connector"), call.args.text("stream"),
                                             call.server.settings.public_base_url);
}

}  // namespace

std::vector<Tool> run_tools() {
    using enum Tool::Trait;
    // Traits belong to the tool and not to the single call, so a `dry_run` is announced as
    // destructive too. The test and the run both count as waiting for others, the one through
    // `waits`, the other through `open_world`.
    return {
        {"connector_test", read_only | app_only | waits, "Test connector", "schema", test_stream},
        {"connector_run", destructive | open_world, "Run connector", "write", start_run},
        {"connector_run_list", read_only, "List connector run", "read", list_runs},
        {"connector_schedule_status", read_only, "Connector schedule status", "read", schedule_status},
        {"connector_schedule_request_enable", none, "Connector schedule request enable", "write",
         schedule_request_enable},
    };
}

}  // namespace tavro
