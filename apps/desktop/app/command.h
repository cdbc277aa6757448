#pragma once

#include <string_view>
#include <vector>

#include "base/json_view.h"

namespace tavro::desktop {

class App;

struct Parameter {
    enum Kind {
        text,
        optional_text,  // absent and null both mean none
        json,           // any value, null included, but present
        settings,       // what `Settings::decode` takes
    };
    std::string_view key;
    Kind kind;
};

// One command of the window. Its body runs on the pool, after the arguments were found to have the kinds of the
// parameters; an optional JSON value needs no parameter. It answers JSON or throws an Error for the person.
struct Command {
    std::string_view name;
    std::vector<Parameter> parameters;
    Json (*body)(App& app, JsonView arguments);
};

using Commands = std::vector<Command>;

// The rows of the one table, by subject. command.cpp joins them.
Commands state_commands();
Commands account_commands();
Commands protection_commands();
Commands data_commands();
Commands company_server_commands();
Commands browser_commands();
Commands link_commands();

// The route with the workspace of the arguments, by its slug, as its query.
std::string in_workspace(std::string_view route, JsonView arguments);

// An object of these arguments, in this order, with null for those that are absent.
Json members_of(JsonView arguments, std::initializer_list<const char*> keys);

// Runs a command on the caller's thread. The arguments are the text of a JSON object; the empty text stands for none.
// An unknown name, a missing argument and one of the wrong kind are refused before anything runs.
Json invoke_dispatch(App& app, std::string_view name, std::string_view arguments);

}  // namespace tavro::desktop
