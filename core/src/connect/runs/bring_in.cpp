#include "runs/bring_in.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "connections/connections.h"
#include "connectors/definition_changes.h"
#include "provider/mcp_calls.h"
#include "remote_mcp/reading_tools.h"
#include "remote_mcp/server_connector.h"
#include "runs/connector_code.h"
#include "runs/provider_binding.h"
#include "runs/run_limits.h"
#include "runs/stream_run.h"
#include "runs/tool_stream.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestReason = 300;

[[noreturn]] void leave_to_agent(std::string_view reason) {
    throw Error(fmt::format("{}: ask your agent to write a stream for it", reason));
}

Json reading_tool(ProviderCallContext& context, const std::string& name) {
    const Json tools = connector_mcp_list(context);
    const auto tool =
        std::find_if(tools.begin(), tools.end(), [&](JsonView listed) { return listed.maybe_text("name") == name; });
    if (tool == tools.end()) throw Error("the server has no such tool");
    if (!mcp_tool_reads(*tool)) throw Error(writing_tool_refusal(name));
    if (const auto needed = JsonView(*tool)["inputSchema"].texts("required"); !needed.empty())
        leave_to_agent(fmt::format("this tool answers only when it is given: {}", abridged(join(needed, ", "), 200)));
    return *tool;
}

std::string text_of(const McpToolAnswer& answer) {
    for (JsonView item : answer.content)
        if (const auto text = item.text("text"); !is_blank(text)) return abridged(fold_space(text), kLongestReason);
    return "it gave no text";
}

RecordsPlace place_of_records(ProviderCallContext& context, const std::string& tool) {
    const auto answer = connector_mcp_call(context, tool, Json::object());
    if (answer.is_error) throw Error(fmt::format("the tool answered an error: {}", text_of(answer)));
    const auto place = find_records(answer);
    if (!place)
        leave_to_agent(fmt::format("this tool's answer has no list of records, or an empty one ({})", text_of(answer)));
    return *place;
}

// As many as a dry run gets.
std::vector<Json> first_records(ProviderCallContext& context, const std::string& code) {
    auto options = provider_options(context);
    options.call_budget = kTrialCalls;
    options.dry_run = true;
    const auto outcome = run_connector_code(code, std::move(options));
    if (outcome.error) throw Error(*outcome.error);
    std::vector<Json> records;
    for (const auto& text : outcome.records)
        if (auto record = parse_json(text); record && record->is_object()) records.push_back(std::move(*record));
    return records;
}

Json stream_for_tool(Store& store, ProviderCallContext& context, const std::string& connector,
                     const std::string& name) {
    const Json tool = reading_tool(context, name);
    const auto code = tool_stream_code(tool, place_of_records(context, name));
    const auto records = first_records(context, code);
    const auto names = names_for_tool(*store_reader(store), connector, name);
    try {
        return tool_stream(names, code, records);
    } catch (const Error& refusal) {
        leave_to_agent(refusal.what());
    }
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

Json run_twice(const RunServices& services, Store& store, const StreamSpec& stream, const std::stop_token& cancel) {
    const auto run = [&](bool dry_run) {
        const RunRequest request{
            .key = {stream.connector, stream.name, kDefaultConnection}, .dry_run = dry_run, .advance = !dry_run};
        return run_stream(services, local_owner(store), request, cancel);
    };
    Json answer = {{"connector", stream.connector}, {"table", stream.target_table}};
    if (const auto dry = run(true); dry.status != RunStatus::ok) {
        const auto error = dry.script.error.value_or(join(missing_records(dry), ". "));
        answer.update({{"status", status_word(dry.status)}, {"error", error}, {"step", "dry run"}});
        return answer;
    }
    const auto real = run(false);
    answer.update({{"status", status_word(real.status)},
                   {"fetched", real.tally.fetched},
                   {"rows_written", real.tally.rows_written},
                   {"complete", real.is_complete()},
                   {"error", or_null(real.script.error)}});
    answer["columns"] = stream.mapping;
    answer["key"] = join(stream.key_columns, ", ");
    if (const auto missing = missing_records(real); !missing.empty()) answer["note"] = join(missing, ". ");
    return answer;
}

}  // namespace

Json mcp_bring_in_tool(const RunServices& services, Store& store, const McpServerAccess& server,
                       const std::string& tool, const std::stop_token& cancel) {
    auto context = mcp_server_call_context(services.providers, store, server, cancel);
    const auto connector = mcp_connector_name(*store_reader(store), server.address);
    const Json stream = stream_for_tool(store, *context, connector, tool);
    // The sample's session ends before the runs open theirs.
    context.reset();

    store_stream(services.providers.connectors, store, server, connector, stream, cancel);
    save_mcp_token(services.providers.connectors, store, server.address, server.token);
    return run_twice(services, store, read_stream(connector, stream), cancel);
}

}  // namespace tavro
