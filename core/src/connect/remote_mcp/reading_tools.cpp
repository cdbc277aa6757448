#include "remote_mcp/reading_tools.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include "base/text.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestToolName = 60;

// "get_user", "Search_People" and "listItems" read, "listing" and "get_or_create" do not.
bool reads_by_name(std::string_view name) {
    static const RE2 verb("(?i:search|query|list|filter|export|get|read|fetch|find|describe)(?:[^a-z].*)?");
    static const RE2 second_verb("[^A-Za-z](?i:and|or|then)[^A-Za-z]|(?:And|Or|Then)[A-Z]");
    return RE2::FullMatch(name, verb) && !RE2::PartialMatch(name, second_verb);
}

}  // namespace

// Code that reads comes to no remote tool past this judgement, nor to a list of them.
// (McpCalls.NoReadingCodeReachesAToolThatWrites)
bool mcp_tool_reads(JsonView tool) {
    const auto hints = tool["annotations"];
    if (hints.flag("destructiveHint")) return false;
    return hints.maybe_flag("readOnlyHint").value_or(reads_by_name(tool.text("name")));
}

bool mcp_tool_repeats_safely(JsonView tool) {
    const auto hints = tool["annotations"];
    return hints.flag("readOnlyHint") || hints.flag("idempotentHint");
}

std::string writing_tool_refusal(std::string_view name) {
    return fmt::format(
        "tool '{}' is not read-only: it may change data at the server, so no reading code can call it, and there is no "
        "way yet for a person to approve such a call. A server declares a tool that only reads with `readOnlyHint`",
        first_chars(name, kLongestToolName));
}

}  // namespace tavro
