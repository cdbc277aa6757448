#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "mcp/tool.h"

namespace tavro {

// The address under which agents' clients find the connector builder's screen.
inline constexpr std::string_view kBuilderPage = "ui://tavro/connector-builder";

// All tools, in the order in which agents see them.
class ToolCatalog {
  public:
    // Throws when a tool lacks its row or its description. Another text than tools.json must outlive this.
    explicit ToolCatalog(std::vector<Tool> tools = all_tools(), std::string_view descriptions = {});

    // Null for an unknown name; names match to the letter.
    const Tool* find(std::string_view name) const;
    // What the tool takes: a JSON schema for each argument by its name. It is more than agents are told of: `unlisted`
    // in tools.json adds arguments, and gives others a wider schema, which keeps the default. That of a word has no
    // `enum` where the operation refuses a wrong one in words of its own.
    const Json& properties(const Tool& tool) const {
        return properties_[static_cast<std::size_t>(&tool - tools_.data())];
    }
    // Joined by ", ".
    std::string names() const;

    // The JSON array that agents get when they ask for the tools: calls must say why, or may.
    std::string descriptors(bool why_required) const;

  private:
    const std::string_view descriptions_;
    // Both in the order of their descriptions.
    std::vector<Tool> tools_;
    std::vector<Json> properties_;
};

}  // namespace tavro
