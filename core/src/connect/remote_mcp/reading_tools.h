#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json_view.h"

// Code that reads may call no tool that changes something at its server. Whoever calls a tool or lists one asks here.
namespace tavro {

// By what the server declares of the tool, else by the verb that its name begins with. Absent where only a person can
// tell (McpState::answer_to).
std::optional<bool> mcp_tool_reads(JsonView tool);

// The refusal of a tool that does not only read.
std::string writing_tool_refusal(std::string_view name);

}  // namespace tavro
