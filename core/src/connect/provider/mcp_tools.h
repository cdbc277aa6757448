#pragma once

#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/json_view.h"
#include "policy/caller.h"
#include "provider/call_context.h"

// The ways to look at the tools of a remote MCP server: an agent's, by connector, and the window's, by address.
namespace tavro {

// Lists the tools and takes them as the ones that were last looked at. The person must see every stream whole.
// `more_tools` tells that the server has more of them than it was asked for.
Json connector_mcp_tools(Providers& providers, const Caller& caller, std::string_view connector,
                         std::string_view connection, std::stop_token cancel);

// A server as the window names it.
struct McpServerAccess {
    std::string address;
    std::string token = {};  // typed by the person; empty for none
};

// The context for calls by address. It sends the typed token, else the sign-in or the token that is kept for the
// address, else nothing. An address that no connector could have is refused.
std::shared_ptr<ProviderCallContext> mcp_server_call_context(Providers& providers, Store& store,
                                                             const McpServerAccess& server, std::stop_token cancel);

// Lists the tools for the window. Of a server that it reads with the stored sign-in, it records the state and the
// drift.
Json mcp_connector_refresh(Providers& providers, Store& store, const McpServerAccess& server, std::stop_token cancel);

// A person who manages the workspace, and sees every stream whole, accepts the tools as they are now. Answers
// {reviewed, difference, count}.
Json mcp_drift_review(Providers& providers, const Caller& caller, const std::string& address, std::stop_token cancel);
// The same people answer one of `mcp_tool_questions`, which comes back with the answer in `reads`.
Json mcp_answer_question(const Caller& caller, JsonView answer);

}  // namespace tavro
