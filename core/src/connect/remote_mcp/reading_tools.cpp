#include "remote_mcp/reading_tools.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "base/ascii.h"
#include "base/text.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestToolName = 60;

// These say that something is changed wherever they stand in a name.
constexpr std::string_view kChangingWords[] = {
    "accept",    "activate",  "add",       "alter",      "append",      "approve", "assign",   "attach",   "ban",
    "cancel",    "commit",    "create",    "deactivate", "decline",     "delete",  "deploy",   "destroy",  "detach",
    "disable",   "drop",      "duplicate", "edit",       "enable",      "erase",   "execute",  "flush",    "forward",
    "grant",     "increment", "insert",    "install",    "invite",      "kill",    "merge",    "modify",   "move",
    "notify",    "overwrite", "publish",   "purge",      "refund",      "reject",  "remove",   "rename",   "reopen",
    "replace",   "reply",     "reset",     "restart",    "restore",     "revoke",  "rollback", "save",     "send",
    "sendemail", "sendmail",  "submit",    "subscribe",  "terminate",   "toggle",  "trigger",  "truncate", "unassign",
    "uninstall", "unlink",    "unlock",    "unpublish",  "unsubscribe", "update",  "upload",   "upsert",   "wipe",
    "write"};
// Some names are written without a mark between their words: `deleterecord`, but not `deleted_records`.
constexpr std::string_view kChangingBeginnings[] = {"create", "delete", "insert", "remove", "update"};
constexpr std::size_t kLongestEnding = 3;
// These are nouns too: `post_message` changes something, `search_blog_post` and `data_set_list` do not.
constexpr std::string_view kChangingWordsOrNouns[] = {
    "archive",  "change", "charge", "clear", "close", "comment",  "copy", "fork", "import",
    "link",     "lock",   "mark",   "patch", "pay",   "post",     "push", "put",  "register",
    "schedule", "set",    "share",  "start", "stop",  "transfer", "vote"};
// "read" is none of them: `mark_as_read` changes something.
constexpr std::string_view kReadingWords[] = {"count", "describe", "fetch", "find",  "get",
                                              "list",  "lookup",   "query", "search"};

// None of these is a noun, so what follows them is what the tool reads: `get_update`, but not `list_update`. Only a
// joining word can bring a second verb: `get_or_create`.
constexpr std::string_view kReadingVerbs[] = {"describe", "fetch", "find", "get", "read"};
constexpr std::string_view kJoiningWords[] = {"and", "or", "then"};

// "deleteRecord", "record-delete" and "HTTPDelete" all hold the word "delete".
std::vector<std::string> words_of(std::string_view name) {
    const auto is_upper = [&](std::size_t at) { return at < name.size() && is_alpha(name[at]) && !is_lower(name[at]); };
    std::vector<std::string> words(1);
    for (std::size_t i = 0; i < name.size(); ++i) {
        const bool begins =
            is_upper(i) && i > 0 && (!is_upper(i - 1) || (i + 1 < name.size() && is_lower(name[i + 1])));
        if ((begins || !is_alpha(name[i])) && !words.back().empty()) words.emplace_back();
        if (is_alpha(name[i])) words.back() += ascii_lower(name.substr(i, 1));
    }
    return words;
}

bool holds_one_of(const std::vector<std::string>& words, const auto& wanted) {
    return std::ranges::any_of(words, [&](const auto& word) { return std::ranges::count(wanted, word) > 0; });
}

bool begins_with_a_change(std::string_view word) {
    return std::ranges::any_of(kChangingBeginnings, [&](std::string_view verb) {
        return word.starts_with(verb) && word.size() > verb.size() + kLongestEnding;
    });
}

bool reads_by_name(std::string_view name) {
    const auto words = words_of(name);
    if (std::ranges::count(kReadingVerbs, words.front()) > 0 && !holds_one_of(words, kJoiningWords)) return true;
    return !holds_one_of(words, kChangingWords) && std::ranges::none_of(words, begins_with_a_change) &&
           (!holds_one_of(words, kChangingWordsOrNouns) || holds_one_of(words, kReadingWords));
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
