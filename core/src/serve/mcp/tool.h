#pragma once

#include <functional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/json_view.h"
#include "policy/caller.h"

namespace tavro {

class SharedServices;  // state/server_state.h
struct Tool;
class ToolCatalog;  // mcp/tool_catalog.h

// One call of one tool. Before the handler runs, only the right that the tool's row names has been checked.
struct ToolCall {
    const Tool& tool;
    const ToolCatalog& catalog;
    const SharedServices& server;
    const Caller& caller;
    // Ends whatever the call waits for or has begun: with the server, or once the client has given the call up. One
    // that only reads also ends when the connection closes.
    std::stop_token cancel;
    JsonView args;
};

// Gives the answer or throws an Error with the sentence for the agent.
using Handler = std::function<Json(ToolCall&)>;

// In place of the right that a tool needs: it shows nothing of the workspace.
inline constexpr std::string_view kForEverybody = "none";

// One row of the tool table. What agents read about the tool, its description and its arguments, is in tools.json under
// the same name.
struct Tool {
    enum Trait : unsigned {
        none = 0,
        read_only = 1,       // changes nothing: agents may repeat it, and nothing is indexed afterwards
        destructive = 2,     // may overwrite or delete: agents ask their person first
        open_world = 4,      // reaches other servers or the person's browser
        app_only = 8,        // for the connector builder's screen, hidden from the model
        opens_builder = 16,  // shows the connector builder's screen
        audit_policy = 32,   // every call under an access policy is recorded
        waits = 64,          // for somebody else or for memory, though no agent is told that it is open_world
        self_audited = 128,  // the operation records what it changed, so of its calls only the refused ones are
    };

    std::string_view name;
    unsigned traits;
    std::string_view title;
    // Asked of the person before the handler runs, or `kForEverybody`. A tool that names neither is refused to all. An
    // operation that people's routes and the builder call too asks again, and asks for what its arguments need beyond
    // that.
    std::string_view right;
    Handler handler;
    // The argument that the audit entry of every call is about, refused calls too. Empty where the operation itself
    // records what it changed, and where nothing changes. An SQL text is recorded without its values.
    std::string_view audited = {};

    bool is(Trait trait) const { return (traits & trait) != 0; }
    // Whether a call may take as long as others please. It then counts towards the shares of those who wait.
    bool waits_for_others() const { return is(open_world) || is(waits); }
};

// Records the call in the workspace's audit, as "ok" or "refused". The summary is what the call was about: an SQL text,
// a name, and no values.
void audit_call(const ToolCall& call, bool succeeded, std::string_view summary);

// The code of the connection that the arguments `connector` and `connection` mean.
std::string connection_argument(const ToolCall& call);

// The rows of the tool table, by subject. Each row stands with its handler, which reads the arguments and calls the
// operation. To add a tool, add a row there and its entry in tools.json, at its place in the list that agents see.
std::vector<Tool> workspace_tools();
std::vector<Tool> definition_tools();
std::vector<Tool> file_tools();
std::vector<Tool> connector_tools();
std::vector<Tool> connection_tools();
std::vector<Tool> run_tools();
std::vector<Tool> job_tools();
std::vector<Tool> writeback_tools();
std::vector<Tool> site_learn_tools();
std::vector<Tool> builder_tools();
std::vector<Tool> package_tools();
std::vector<Tool> extension_tools();
std::vector<Tool> policy_tools();

// All of the above.
std::vector<Tool> all_tools();

}  // namespace tavro
