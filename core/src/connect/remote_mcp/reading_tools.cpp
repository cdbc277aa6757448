#include "remote_mcp/reading_tools.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestToolName = 60;

// A tool that declares nothing reads when its name begins with one of these, as in "get_user" or "List-items".
constexpr std::string_view kReadingVerbs[] = {"search", "query", "list",  "filter", "export",
                                              "get",    "read",  "fetch", "find",   "describe"};

}  // namespace

// Code that reads comes to no remote tool past this judgement, nor to a list of them.
// (McpCalls.NoReadingCodeReachesAToolThatWrites)
std::optional<bool> mcp_tool_reads(JsonView tool) {
    const auto hints = tool["annotations"];
    if (hints.flag("destructiveHint")) return false;
    if (const auto declared = hints.maybe_flag("readOnlyHint")) return declared;
    const auto name = tool.text("name");
    const auto verb = lower(name.substr(0, name.find_first_of("_-")));
    return std::ranges::count(kReadingVerbs, verb) > 0 ? std::optional(true) : std::nullopt;
}

std::string writing_tool_refusal(std::string_view name) {
    return fmt::format(
        "tool '{}' is not read-only: it may change data at the server, so no reading code can call it, and there is no "
        "way yet for a person to approve such a call",
        first_chars(name, kLongestToolName));
}

}  // namespace tavro
