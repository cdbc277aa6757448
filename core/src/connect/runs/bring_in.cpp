#include "runs/bring_in.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "connections/connections.h"
#include "connectors/definition_changes.h"
#include "db/sql.h"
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
    const auto place = find_records(tool, answer);
    if (!place)
        leave_to_agent(fmt::format("this tool's answer has no list of records, or an empty one ({})", text_of(answer)));
    return *place;
}

// What brings in one tool, whatever its key.
struct ToolSource {
    ToolNames names;
    std::string code;
    std::optional<std::string> left_out;  // tells of lists beside the one that is taken
};

std::optional<std::string> other_lists_sentence(const RecordsPlace& place) {
    if (place.others.empty()) return std::nullopt;
    return fmt::format(
        "the answer holds several lists, of which `{}` was brought in, and not: {}. Ask your agent to write a stream "
        "for those that you need",
        abridged(join(*place.path, "."), kLongestReason), abridged(join(place.others, ", "), kLongestReason));
}

ToolSource source_of(Store& store, ProviderCallContext& context, const std::string& connector,
                     const std::string& name) {
    const Json tool = reading_tool(context, name);
    const auto place = place_of_records(context, name);
    return {names_for_tool(*store_reader(store), connector, name), tool_stream_code(tool, place),
            other_lists_sentence(place)};
}

ToolFields read_fields(ProviderCallContext& context, const std::string& tool, const std::string& code, unsigned calls) {
    ToolFields fields(tool);
    auto options = provider_options(context);
    options.call_budget = calls;
    options.dry_run = true;
    options.sink = [&](const std::vector<std::string>& records) { fields.add(records); };
    if (const auto outcome = run_connector_code(code, std::move(options)); outcome.error) throw Error(*outcome.error);
    return fields;
}

Json first_stream(ProviderCallContext& context, const std::string& tool, const ToolSource& source,
                  const std::vector<std::string>& key_before) {
    const auto fields = read_fields(context, tool, source.code, kTrialCalls);
    try {
        return tool_stream(source.names, source.code, fields, key_before);
    } catch (const Error& refusal) {
        leave_to_agent(refusal.what());
    }
}

std::vector<std::string> stored_key(Store& store, const std::string& connector, const std::string& stream) {
    const auto stored = find_connector(*store_reader(store), connector);
    const auto* before = stored ? find_stream(stored->spec, stream) : nullptr;
    return before ? before->key_columns : std::vector<std::string>();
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

// Rows that an earlier key told apart stand beside those of the same records, which the run brought under the new one.
void delete_rows_of_earlier_key(Store& store, const StreamSpec& stream, std::int64_t run) {
    const auto table = sql::ident(stream.target_table), key = sql::idents(stream.key_columns);
    with_writer(store, local_owner(store).person.email, [&](db::Connection& db) {
        db.run(fmt::format("DELETE FROM {0} WHERE _connection=?1 AND _import_id IS NOT ?2 "
                           "AND ({1}) IN (SELECT {1} FROM {0} WHERE _connection=?1 AND _import_id=?2)",
                           table, key),
               kDefaultConnection, run);
    });
}

struct Brought {
    Json answer;
    bool key_failed = false;  // two different records have the same one
};

Brought run_twice(const RunServices& services, Store& store, const StreamSpec& stream, const ToolSource& source,
                  const std::stop_token& cancel) {
    const auto run = [&](bool dry_run) {
        const RunRequest request{
            .key = {stream.connector, stream.name, kDefaultConnection}, .dry_run = dry_run, .advance = !dry_run};
        return run_stream(services, local_owner(store), request, cancel);
    };
    Json answer = {{"connector", stream.connector}, {"table", stream.target_table}};
    if (const auto dry = run(true); dry.status != RunStatus::ok) {
        const auto error = dry.script.error.value_or(join(missing_records(dry), ". "));
        answer.update({{"status", status_word(dry.status)}, {"error", error}, {"step", "dry run"}});
        return {std::move(answer)};
    }
    const auto real = run(false);
    if (real.sealed_table) delete_rows_of_earlier_key(store, stream, real.id);
    answer.update({{"status", status_word(real.status)},
                   {"fetched", real.tally.fetched},
                   {"rows_written", real.tally.rows_written},
                   {"complete", real.is_complete()},
                   {"error", or_null(real.script.error)}});
    answer["columns"] = stream.mapping;
    answer["key"] = join(stream.key_columns, ", ");
    auto notes = missing_records(real);
    if (source.left_out) notes.push_back(*source.left_out);
    if (!notes.empty()) answer["note"] = join(notes, ". ");
    return {std::move(answer), real.same_key > 0};
}

}  // namespace

Json mcp_bring_in_tool(const RunServices& services, Store& store, const McpServerAccess& server,
                       const std::string& tool, const std::stop_token& cancel) {
    const auto connect = [&] { return mcp_server_call_context(services.providers, store, server, cancel); };
    auto context = connect();
    const auto connector = mcp_connector_name(*store_reader(store), server.address);
    const auto bring = [&](const ToolSource& source, const Json& stream) {
        store_stream(services.providers.connectors, store, server, connector, stream, cancel);
        save_mcp_token(services.providers.connectors, store, server.address, server.token);
        return run_twice(services, store, read_stream(connector, stream), source, cancel);
    };

    const auto source = source_of(store, *context, connector, tool);
    const auto stream = first_stream(*context, tool, source, stored_key(store, connector, source.names.stream));
    // The sample's session ends before the runs open theirs.
    context.reset();
    auto brought = bring(source, stream);
    if (!brought.key_failed) return std::move(brought.answer);

    // The first pages held no two records with this key. All of them together tell of a better one, if there is any.
    const auto all = read_fields(*connect(), tool, source.code, kMostCalls);
    if (all.choose_key().empty()) return std::move(brought.answer);
    return bring(source, tool_stream(source.names, source.code, all)).answer;
}

}  // namespace tavro
