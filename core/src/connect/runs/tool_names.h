#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "db/connection.h"

// The names in the workspace for what a remote MCP server names in its own way.
namespace tavro {

// An identifier for the text. It is numbered where it is taken.
std::string free_name(std::string_view text, std::size_t longest,
                      const std::function<bool(const std::string&)>& is_free);

struct ToolNames {
    std::string stream;
    std::string table;
};

// The stream that reads the tool and its table. Each tool has its own, and keeps them once they exist.
ToolNames names_for_tool(db::Connection& db, const std::string& connector, std::string_view tool);

}  // namespace tavro
