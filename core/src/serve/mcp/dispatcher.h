#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "mcp/tool_catalog.h"
#include "state/server_state.h"

namespace tavro {

// What follows a tool call in other parts of the system. Each may be missing; a failure is logged and never changes the
// call's result.
struct ToolFollowUps {
    // Called when a tool that may have changed data succeeded.
    std::function<void(const std::shared_ptr<Store>&)> wake_meaning_indexer;
    // Called when a tool succeeded that may have changed what the access policies were checked against.
    std::function<void(Store&)> recheck_policies;
    // The access policies that apply to a person, each as "name@version".
    std::function<std::vector<std::string>(Store&, const Person&)> applied_policies;
};

struct ToolRequest {
    std::string workspace;
    std::string identity;  // of the acting person, as the request gave it
    std::string client;    // the label of the agent client
    std::string tool;
    ToolArgs arguments;
};

// The tool's answer, or the sentence of its refusal.
struct ToolOutcome {
    Json answer;
    std::optional<std::string> refusal;
};

// The one place where an agent's call becomes an operation of the system.
class ToolDispatcher {
  public:
    ToolDispatcher(ServerState& server, std::vector<Tool> tools, ToolFollowUps follow_ups);

    // Never throws: whatever goes wrong is the outcome's refusal. Blocks for as long as the tool does.
    ToolOutcome run(const ToolRequest& request) const;

    const ToolCatalog& catalog() const { return catalog_; }
    // Whether every call must say why, at this moment.
    bool why_required() const;

  private:
    Json run_in_workspace(const ToolRequest& request) const;
    void follow_up(const ToolCall& call, bool succeeded) const;

    ServerState& server_;
    const ToolCatalog catalog_;
    const ToolFollowUps follow_ups_;
};

}  // namespace tavro
