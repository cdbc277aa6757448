#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "mcp/dispatcher.h"
#include "mcp/running_calls.h"
#include "net/server.h"

namespace tavro {

// The Model Context Protocol as JSON-RPC over single requests: no session, no stream.
class McpEndpoint {
  public:
    explicit McpEndpoint(ServerState& server, std::vector<Tool> tools = all_tools());

    // Answers one message, whatever it holds. Blocks for as long as a tool computes; the answer of a tool that waits
    // for others comes later (`net::Later`).
    net::Response answer(std::string_view message, const Sender& sender) const;

  private:
    struct Method;
    static const Method kMethods[];

    // Each gives its result as JSON text; absent when there is no such resource.
    std::optional<std::string> initialize(Json& params, const Sender&) const;
    std::optional<std::string> ping(Json& params, const Sender&) const;
    std::optional<std::string> list_tools(Json& params, const Sender&) const;
    std::optional<std::string> call_tool(Json& params, const Sender& sender) const;
    std::optional<std::string> list_resources(Json& params, const Sender&) const;
    std::optional<std::string> list_resource_templates(Json& params, const Sender&) const;
    std::optional<std::string> read_resource(Json& params, const Sender&) const;

    std::string instructions() const;

    ServerState& server_;
    const ToolDispatcher dispatcher_;
    mutable RunningCalls calls_;
};

}  // namespace tavro
