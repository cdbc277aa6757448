#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json_view.h"

// How people are told of the remote MCP servers that a workspace reads from.
namespace tavro {

// The host of the server's address; without one, what the connector's name makes of it.
std::string mcp_server_label(std::string_view connector, JsonView spec);

// One sentence when the server's stored state needs a person; absent when all is well.
std::optional<std::string> mcp_state_sentence(std::string_view label, JsonView state);

}  // namespace tavro
