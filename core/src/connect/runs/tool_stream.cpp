#include "runs/tool_stream.h"

#include <fmt/format.h>

#include "base/error.h"
#include "catalog/stream_tables.h"
#include "embedded/tool_stream_code.h"
#include "embedded/tool_trial_code.h"
#include "runs/connector_code.h"
#include "runs/provider_binding.h"
#include "store/registry.h"

namespace tavro {

namespace {

// As many as a run may read: the tools choose the size of their pages, which is often small.
constexpr int kMostPages = 1000;
// More than a trial makes.
constexpr unsigned kTrialLimit = 100;

// The stream's code with these constants, which are in its order.
std::string with_constants(const Json& constants) {
    std::string code;
    std::string_view rest = embedded::tool_stream_code;
    for (const auto& [name, value] : constants.items()) {
        const auto at = rest.find(fmt::format("${}", name));
        code.append(rest.substr(0, at)).append(json_text(value));
        rest.remove_prefix(at + 1 + name.size());
    }
    return code.append(rest);
}

}  // namespace

ToolCode settle_tool(ProviderCallContext& context, JsonView tool, std::string_view stored) {
    auto options = provider_options(context, std::string(kLocalOwner));
    options.call_budget = kTrialLimit;
    options.params = json_text(
        {{"tool", tool.text("name")}, {"properties", tool["inputSchema"].object("properties")}, {"code", stored}});
    // The functions of the stream's code, whose constants are variables here.
    const std::string_view stream = embedded::tool_stream_code;
    const auto code = fmt::format("let $TOOL, QUERY, PATH, NEXT, WHOLE;\n{}\n{}",
                                  stream.substr(stream.find("function run(")), embedded::tool_trial_code);
    const auto outcome = run_connector_code(code, std::move(options));
    if (outcome.error || outcome.records.empty()) throw Error(outcome.error.value_or("cancelled"));
    // The trial takes a call that fails for one whose arguments the tool refuses.
    if (outcome.statuses.contains(429)) throw Error("the server asks for fewer calls: bring the tool in again later");
    const Json found = parse_json(outcome.records.front()).value_or(nullptr);
    if (const auto refusal = JsonView(found).maybe_text("refusal")) throw Error(*refusal);
    return {with_constants(found["constants"]), JsonView(found).texts("others")};
}

Json tool_stream(const ToolNames& names, const std::string& code, const std::vector<ToolColumn>& columns,
                 const std::vector<std::string>& key) {
    if (columns.empty()) throw Error("the records have no simple fields (text, number, true/false) to bring in");
    if (key.empty()) throw Error("the records have no fields that tell them apart");
    Json mapping, types = Json::object();
    for (const auto& column : columns) {
        mapping[column.name] = column.member;
        if (column.type != "text") types[column.name] = column.type;
    }
    Json stream = {{"name", names.stream}, {"target_table", names.table}, {"key_columns", key}, {"mapping", mapping},
                   {"raw", true},          {"max_pages", kMostPages},     {"code", code}};
    if (!types.empty()) stream["types"] = std::move(types);
    return stream;
}

std::vector<ToolColumn> stream_columns(db::Connection& db, const StreamSpec& stream) {
    const auto stored = columns_for_records(db, stream);
    std::vector<ToolColumn> columns;
    for (const auto& [name, member] : stream.paths->items()) {
        const auto found = stored.find(name);
        columns.push_back(
            {name, member.get<std::string>(), found == stored.end() ? stream.type_of(name) : found->second.type});
    }
    return columns;
}

}  // namespace tavro
