#pragma once

#include <chrono>
#include <functional>
#include <stop_token>
#include <string>

#include "base/json_view.h"
#include "hub/companion_folder.h"
#include "link/browser.h"
#include "policy/caller.h"
#include "runs/running_streams.h"

// The connector builder: an agent does the research and writes the connector, while a person makes the choices and
// types the secrets on a screen. The two meet in a session, which only the person who opened it may use.
namespace tavro {

class BrowserHub;
class BuilderSignal;
class SiteIcons;

// One call of a builder tool. The caller has asked for the person's right `schema`.
struct BuilderCall {
    const Caller& caller;
    BuilderSignal& signal;
    RunServices runs;
    BrowserHub& hub;
    SiteIcons& icons;
    std::stop_token stop;
    bool why_required;               // the guide says so
    std::chrono::milliseconds wait;  // how long a step waits for the person
    const std::string& home;
    const OpenCommand& open;
    const CompanionFolders& companion;
    // Makes the arguments what the schema of the tool says (mcp/arguments.h).
    std::function<void(std::string_view tool, Json& arguments)> check_arguments;
};

// Creates a session and gives its first step. Blocks while the site's icon is looked up.
Json builder_open(const BuilderCall& call, JsonView arguments);

// The agent acts (`do`), reports on its task (`report`) or asks what comes next. While it is the person's turn, the
// call waits for them.
Json builder_step(const BuilderCall& call, JsonView arguments);

// The screen asks for the state, or passes on what the person did.
Json builder_app(const BuilderCall& call, JsonView arguments);

}  // namespace tavro
