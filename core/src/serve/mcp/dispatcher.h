#pragma once

#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "mcp/tool_catalog.h"
#include "state/server_state.h"

namespace tavro {

// On whose behalf an agent's message comes, as the headers of its request tell.
struct Sender {
    std::string workspace;
    std::string identity;           // of the person; a tool is refused without one
    std::string client;             // see client_label
    std::stop_token cancel = {};    // raised once nobody waits for the answer, as when the connection has closed
    std::stop_token given_up = {};  // raised once the client has said so
};

// The tool's answer, or the sentence of its refusal.
struct ToolOutcome {
    Json answer;
    std::optional<std::string> refusal;
};

// The one place where an agent's call becomes an operation of the system.
class ToolDispatcher {
  public:
    explicit ToolDispatcher(ServerState& server, std::vector<Tool> tools = all_tools(),
                            std::string_view descriptions = {})
        : server_(server), catalog_(std::move(tools), descriptions) {}

    // Never throws: whatever goes wrong is the outcome's refusal. Blocks for as long as the tool does.
    ToolOutcome run(const Sender& sender, const std::string& tool, Json arguments) const;

    const ToolCatalog& catalog() const { return catalog_; }

  private:
    Json run_in_workspace(const Sender& sender, const std::string& name, Json& arguments) const;

    ServerState& server_;
    const SharedServices services_{server_};
    const ToolCatalog catalog_;
};

}  // namespace tavro
