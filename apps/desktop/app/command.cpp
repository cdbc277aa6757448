/*
 * Turns a command's name and argument text into a call of its body. The dispatcher finds the row
 * in one joined table, parses the text, holds the declared parameters against it and then runs the
 * body on the same thread. The two helpers for bodies build the route and the JSON of a request to
 * the server from those arguments.
 */
#include "app/command.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include "base/error.h"
#include "base/text.h"
#include "core/settings.h"

namespace tavro::desktop {

namespace {

Commands all_commands() {
    Commands all;
    for (const auto subject : {
             state_commands,
             account_commands,
             protection_commands,
             data_commands,
             company_server_commands,
             browser_commands,
             link_commands,
         })
        for (auto& command : subject()) all.push_back(std::move(command));
    return all;
}

const Command& find_command(std::string_view name) {
    // Built at the first lookup. The language lets only one thread initialise it while others
    // wait, and afterwards it is only read, so commands on several pool threads need no lock.
    static const Commands table = all_commands();
    for (const auto& command : table)
        if (command.name == name) return command;
    throw Error(fmt::format("unknown command {}", name));
}

// What is wrong with the argument; absent when nothing is. The argument's value is never quoted: it may be a secret.
std::optional<std::string_view> fault_of(const Parameter& parameter, const Json& arguments, std::string_view text) {
    const auto& value = member(arguments, parameter.key);
    // This must come before the test for presence, or an absent optional text would be refused as
    // missing. For the `json` kind the order is reversed: null passes, but only when the key is
    // there.
    if (parameter.kind == Parameter::optional_text && value.is_null()) return std::nullopt;
    if (!arguments.contains(parameter.key)) return "is missing";
    if (parameter.kind == Parameter::json) return std::nullopt;
    if (parameter.kind != Parameter::settings)
        return value.is_string() ? std::nullopt : std::optional("must be a text");
    // The raw text is needed beside the parsed value, because a member that was given twice can no
    // longer be told from the parsed object.
    if (Settings::decode(value) && !repeats_member(text)) return std::nullopt;
    return "must be a struct Settings: workspace (a text), rights (a list of texts) and data_dir (a text), each once";
}

}  // namespace

// Each command that concerns a workspace names it, since the window may have opened another one meanwhile.
// (tests/desktop/every_command.test.mjs)
std::string in_workspace(std::string_view route, JsonView arguments) {
    const auto slug = arguments.text("workspace");
    // It needs no escaping in the request line.
    if (!RE2::FullMatch(slug, "[a-z0-9-]{0,41}")) throw Error("bad workspace");
    // An empty slug passes too and leaves `?workspace=`. Since the query is already begun here, a
    // caller adds more with `&`, as `data_part` does.
    return fmt::format("{}?workspace={}", route, slug);
}

Json members_of(JsonView arguments, std::initializer_list<const char*> keys) {
    auto members = Json::object();
    for (const char* key : keys) members[key] = arguments.json(key);
    return members;
}

Json invoke_dispatch(App& app, std::string_view name, std::string_view text) {
    const auto& command = find_command(name);
    const auto arguments = is_blank(text) ? std::optional(Json::object()) : parse_json(text);
    if (!arguments || !arguments->is_object())
        throw Error(fmt::format("command {}: the arguments must be a JSON object", name));
    // The first fault ends the command. Arguments that no parameter declares are not looked at, so
    // a body such as `workspace_api` gets its `body` unchecked.
    for (const auto& parameter : command.parameters)
        if (const auto fault = fault_of(parameter, *arguments, text))
            throw Error(fmt::format("command {}: the argument {} {}", name, parameter.key, *fault));
    return command.body(app, *arguments);
}

}  // namespace tavro::desktop
