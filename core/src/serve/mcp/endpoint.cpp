#include "mcp/endpoint.h"

#include <algorithm>
#include <chrono>

#include "base/text.h"
#include "base/version.h"
#include "embedded/builder_page.h"
#include "embedded/instructions.h"
#include "net/url.h"

namespace tavro {
namespace {

constexpr std::string_view kProtocolVersion = "2025-06-18";
constexpr std::string_view kPageType = "text/html;profile=mcp-app";

std::string tool_result(const ToolOutcome& outcome) {
    if (outcome.refusal) {
        return json_text({{"content", {{{"type", "text"}, {"text", *outcome.refusal}}}}, {"isError", true}});
    }
    // The answer goes out twice, as text and as a value; it is written once.
    const std::string answer = json_text(outcome.answer);
    return R"({"content":[{"type":"text","text":)" + json_text(answer) + R"(}],"structuredContent":)" + answer + "}";
}

// The icon is served beside the console, whose path the public address may end with.
std::string icon_address(std::string_view public_address) {
    auto base = net::without_trailing_slashes(public_address);
    while (base.ends_with("/team")) base.resize(base.size() - 5);
    return base + "/icon.png";
}

std::string builder_page_contents() {
    const Json no_domains = {
        {"connectDomains", Json::array()}, {"resourceDomains", Json::array()}, {"frameDomains", Json::array()}};
    const Json page = {{"uri", kBuilderPage},
                       {"mimeType", kPageType},
                       {"text", embedded::builder_page},
                       {"_meta", {{"ui", {{"prefersBorder", true}, {"csp", no_domains}}}}}};
    return json_text({{"contents", Json::array({page})}});
}

}  // namespace

struct McpEndpoint::Method {
    std::string_view name;
    std::optional<std::string> (McpEndpoint::*result)(JsonView params, const Sender&) const;
};

const McpEndpoint::Method McpEndpoint::kMethods[] = {
    {"initialize", &McpEndpoint::initialize},
    {"tools/list", &McpEndpoint::list_tools},
    {"tools/call", &McpEndpoint::call_tool},
    {"resources/list", &McpEndpoint::list_resources},
    {"resources/templates/list", &McpEndpoint::list_resource_templates},
    {"resources/read", &McpEndpoint::read_resource},
};

McpEndpoint::McpEndpoint(ServerState& server, std::vector<Tool> tools)
    : server_(server), dispatcher_(server, std::move(tools)) {}

net::Response McpEndpoint::answer(std::string_view text, const Sender& sender) const {
    const Json parsed = parse_json(text).value_or(nullptr);
    const JsonView message = parsed;
    const std::string name = message.text("method");
    if (name.starts_with("notifications/")) return {.status = 202, .headers = {}, .body = {}};

    const auto method = std::ranges::find(kMethods, name, &Method::name);
    // "ping" and whatever this server does not know are answered alike.
    const auto result = method == std::end(kMethods) ? "{}" : (this->*method->result)(message["params"], sender);
    std::string body = R"({"jsonrpc":"2.0","id":)" + json_text(message.json("id"));
    body += result ? R"(,"result":)" + *result : R"(,"error":{"code":-32002,"message":"resource not found"})";
    return {.status = 200, .headers = {{"content-type", "application/json"}}, .body = std::move(body) + "}"};
}

std::optional<std::string> McpEndpoint::initialize(JsonView params, const Sender&) const {
    const auto version = params.maybe_text("protocolVersion").value_or(std::string(kProtocolVersion));
    Json server = {{"name", "tavro-core"}, {"title", "Tavro"}, {"version", kVersion}};
    if (server_.settings.public_base_url.starts_with("https://")) {
        server["icons"] = Json::array({{{"src", icon_address(server_.settings.public_base_url)},
                                        {"mimeType", "image/png"},
                                        {"sizes", Json::array({"512x512"})}}});
    }
    return json_text({{"protocolVersion", version},
                      {"capabilities", {{"tools", {{"listChanged", false}}}, {"resources", Json::object()}}},
                      {"serverInfo", std::move(server)},
                      {"instructions", instructions()}});
}

std::string McpEndpoint::instructions() const {
    const auto why = server_.why_required()
                         ? "Every tool asks for `why`: one sentence saying why you call it, with no personal data or "
                           "table name."
                         : "`why` is optional on every tool: one sentence saying which plan step the call serves, with "
                           "no personal data or table name.";
    return replace_all(fold_space(embedded::instructions), "{WHY}", why);
}

std::optional<std::string> McpEndpoint::list_tools(JsonView, const Sender&) const {
    return R"({"tools":)" + dispatcher_.catalog().descriptors(server_.why_required()) + "}";
}

std::optional<std::string> McpEndpoint::call_tool(JsonView params, const Sender& sender) const {
    const auto start = std::chrono::steady_clock::now();
    const std::string tool = params.text("name");
    const JsonView arguments = params["arguments"];
    const std::string why = arguments.text("why");
    const auto outcome = dispatcher_.run(sender, tool, arguments);
    const auto duration = std::chrono::steady_clock::now() - start;
    // An unknown name is not sent to the analytics service, because the agent may have written anything there.
    const auto known = dispatcher_.catalog().find(tool) ? tool : "unknown";
    server_.telemetry.tool_called(known, outcome.refusal ? "refused" : "ok",
                                  std::chrono::duration_cast<std::chrono::milliseconds>(duration), why);
    return tool_result(outcome);
}

// The connector builder's screen is the server's only resource.
std::optional<std::string> McpEndpoint::list_resources(JsonView, const Sender&) const {
    const Json page = {{"uri", kBuilderPage},
                       {"name", "connector_builder"},
                       {"title", "Connector builder"},
                       {"description", "Follows the creation of a connector and lets the person choose and connect."},
                       {"mimeType", kPageType}};
    return json_text({{"resources", Json::array({page})}});
}

std::optional<std::string> McpEndpoint::list_resource_templates(JsonView, const Sender&) const {
    return R"({"resourceTemplates":[]})";
}

std::optional<std::string> McpEndpoint::read_resource(JsonView params, const Sender&) const {
    if (params.text("uri") != kBuilderPage) return std::nullopt;
    static const std::string contents = builder_page_contents();
    return contents;
}

}  // namespace tavro
