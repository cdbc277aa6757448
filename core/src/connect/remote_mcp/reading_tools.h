#pragma once

#include <string>
#include <string_view>

#include "base/json_view.h"

// Code that reads may call no tool that changes something at its server. Whoever calls a tool or lists one asks here.
namespace tavro {

// What the server declares of the tool decides. A tool that declares nothing is judged by its name: it reads unless a
// word of the name says that something is changed.
bool mcp_tool_reads(JsonView tool);

// Whether the server declares that a second call of the tool does no more than the first. A name tells nothing of that.
bool mcp_tool_repeats_safely(JsonView tool);

// The refusal of a tool that does not only read.
std::string writing_tool_refusal(std::string_view name);

}  // namespace tavro
