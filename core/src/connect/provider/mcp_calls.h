#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "provider/call_context.h"

// The calls of a connector with `mcp_url`. Those of one context share a session and run one after the other. All that
// they give is masked. When the server refuses the access token of a sign-in, a call gets a new one and goes on.
namespace tavro {

// The access token of a connection with a sign-in: the cached one, unless the server just `refused` it, or a new one.
// Fails with CredentialsRefused when a person has to sign in again; any other failure may pass by itself.
std::string mcp_access_token(ProviderCallContext& context, std::optional<std::string_view> refused = std::nullopt);

// The server's tools, read anew.
Json connector_mcp_list(ProviderCallContext& context);

struct McpToolAnswer {
    Json content;     // of an item that is no text, only its type is kept
    Json structured;  // an object, a list or null
    bool is_error;    // the tool's own failure, which is for the caller to judge
};

// Refuses a tool that the server does not list, and one that may change something there. The list is read at the
// context's first call.
McpToolAnswer connector_mcp_call(ProviderCallContext& context, std::string_view tool, Json arguments);

}  // namespace tavro
