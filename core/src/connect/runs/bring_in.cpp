#include "runs/bring_in.h"

#include <algorithm>

#include "base/text.h"
#include "connectors/connections.h"
#include "connectors/definitions.h"
#include "provider/mcp_calls.h"
#include "remote_mcp/server_connector.h"
#include "runs/stream_run.h"
#include "runs/tool_stream.h"

namespace tavro {

namespace {

Json sample_of(ProviderCallContext& context, const std::string& name) {
    const Json tools = connector_mcp_list(context);
    const auto tool =
        std::find_if(tools.begin(), tools.end(), [&](JsonView listed) { return listed.maybe_text("name") == name; });
    if (tool == tools.end()) throw Error("the server has no such tool");
    if (const auto refusal = mcp_tool_read_only_check(*tool)) throw Error(*refusal);
    return connector_mcp_call(context, name, Json::object()).structured;
}

Json new_connector_spec(const McpServerAccess& server, const Json& stream) {
    Json spec = {{"mcp_url", server.address}};
    spec.update(mcp_token_members(server.token));
    spec["streams"] = Json::array({stream});
    return spec;
}

void store_stream(LiveConnectors& live, Store& store, const McpServerAccess& server, const std::string& name,
                  const Json& stream, const std::stop_token& cancel) {
    if (find_mcp_connector(*store_reader(store), server.address)) {
        connector_stream_set(live, local_owner(store), name, stream, cancel);
    } else {
        connector_define(live, local_owner(store), name, new_connector_spec(server, stream),
                         "Brought in from the window (Connect a company server)", cancel, kNoVersion);
    }
}

Json run_twice(const RunServices& services, Store& store, const std::string& connector, JsonView stream,
               const std::stop_token& cancel) {
    const auto run = [&](bool dry_run) {
        const RunRequest request{
            .key = {connector, stream.text("name"), kDefaultConnection}, .dry_run = dry_run, .advance = !dry_run};
        return run_stream(services, local_owner(store), request, cancel);
    };
    Json answer = {{"connector", connector}, {"table", stream.json("target_table")}};
    if (const auto dry = run(true); dry.status != RunStatus::ok) {
        answer.update({{"status", status_word(dry.status)}, {"error", or_null(dry.script.error)}, {"step", "dry run"}});
        return answer;
    }
    const auto real = run(false);
    answer.update({{"status", status_word(real.status)},
                   {"fetched", real.tally.fetched},
                   {"rows_written", real.tally.rows_written},
                   {"complete", real.script.complete},
                   {"error", or_null(real.script.error)}});
    for (const auto& [column, path] : stream.object("mapping").items()) answer["columns"].push_back(column);
    answer["key"] = stream.list("key_columns")[0];
    return answer;
}

}  // namespace

Json mcp_bring_in_tool(const RunServices& services, Store& store, const McpServerAccess& server,
                       const std::string& tool, const std::stop_token& cancel) {
    auto context = mcp_server_call_context(services.providers, store, server, cancel);
    const Json sample = sample_of(*context, tool);
    const auto connector = mcp_connector_name(*store_reader(store), server.address);
    const Json stream = stream_for_tool(connector, tool, sample);
    // The sample's session ends before the runs open theirs.
    context.reset();

    store_stream(services.providers.connectors, store, server, connector, stream, cancel);
    store_mcp_token(services.providers.connectors, store, server.address, server.token);
    return run_twice(services, store, connector, stream, cancel);
}

}  // namespace tavro
