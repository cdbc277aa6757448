#include "mcp/run_tools.h"

#include "connectors/schedules.h"
#include "mcp/connection_tools.h"
#include "runs/replay.h"
#include "runs/run_jobs.h"
#include "runs/run_records.h"
#include "state/server_state.h"

namespace tavro::run_tools {

namespace {

constexpr std::int64_t kUsualListedRuns = 30;

}  // namespace

Json test(ToolCall& call) {
    const auto& args = call.args;
    return connector_test(call.store, call.person,
                          {.connector = args.text("connector"),
                           .stream = args.text("stream"),
                           .fixtures = args.object("fixtures"),
                           .cursor = args.maybe_text("cursor")},
                          call.server.stop.token());
}

Json run(ToolCall& call) {
    const auto& args = call.args;
    return connector_run(call.server.run_services(), call.store, call.person,
                         {.key = {args.text("connector"), args.text("stream"), connection_argument(call)},
                          .dry_run = args.flag("dry_run", true),
                          .advance = args.flag("advance"),
                          .max_pages = args.maybe_count("max_pages")});
}

Json run_list(ToolCall& call) {
    const auto& args = call.args;
    return connector_run_list(
        call.store, call.person,
        {args.maybe_text("connector"), args.maybe_text("stream"), args.count("limit", kUsualListedRuns)});
}

Json schedule_status(ToolCall& call) {
    return connector_schedule_status(call.store, call.person, call.args.maybe_text("connector"));
}

Json schedule_request_enable(ToolCall& call) {
    return connector_schedule_request_enable(call.store, call.person, call.args.text("connector"),
                                             call.args.text("stream"), call.server.public_base_url);
}

}  // namespace tavro::run_tools
