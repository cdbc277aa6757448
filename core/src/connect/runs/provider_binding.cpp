#include "runs/provider_binding.h"

#include <fmt/format.h>

#include "provider/mcp_calls.h"
#include "provider/provider_call.h"
#include "runs/run_result.h"

namespace tavro {

namespace {

Json request_part(std::string_view name, const std::string& text) {
    auto value = parse_json(text);
    if (!value) throw Error(fmt::format("the {} of the request nests too deeply", name));
    return std::move(*value);
}

// The sandbox fills `data` from `json`.
Json script_answer(ProviderAnswer answer) {
    if (answer.canned) {
        return {{"status", answer.status},        {"headers", Json::object()}, {"text", ""},
                {"json", std::move(answer.json)}, {"data", nullptr},           {"format", nullptr}};
    }
    const auto& announced = answer.announced;
    return {{"status", answer.status},
            {"headers",
             {{"content-type", answer.content_type},
              {"link", answer.link},
              {"retry_after", announced.retry_after_s ? Json(*announced.retry_after_s) : Json()}}},
            {"text", std::move(answer.text)},
            {"json", std::move(answer.json)},
            {"data", nullptr},
            {"format", nullptr},
            {"retries", answer.retries},
            {"rate_limit", rate_limit_json(announced.limit, announced.remaining, announced.reset_in_s)}};
}

// It has the shape of an HTTP answer, so that the sandbox counts and hands over both alike.
Json script_answer(McpToolAnswer answer) {
    return {{"status", 200},
            {"headers", Json::object()},
            {"text", ""},
            {"json", nullptr},
            {"data", nullptr},
            {"content", std::move(answer.content)},
            {"structured", std::move(answer.structured)},
            {"isError", answer.is_error}};
}

Json answer_to(ProviderCallContext& context, const sandbox::HttpRequest& request) {
    const Json query = request_part("query", request.query);
    Json body = request_part("body", request.body);
    const bool is_mcp = is_mcp_connector(context.snapshot.spec());
    if (is_mcp && request.method == "MCP")
        return script_answer(connector_mcp_call(context, request.path, std::move(body)));
    if (is_mcp && request.method == "MCPLIST") return {{"status", 200}, {"tools", connector_mcp_list(context)}};
    return script_answer(provider_call(context, request.method, request.path, query, body));
}

}  // namespace

sandbox::SandboxOptions provider_options(ProviderCallContext& context) {
    return {.connection = context.snapshot.connection,
            .http = [&context](const sandbox::HttpRequest& request) { return json_text(answer_to(context, request)); },
            .text = [&context](const std::string& text) { return context.masked(text); },
            .cancel = context.cancel,
            .time_limit = context.providers.settings.computing_time};
}

}  // namespace tavro
