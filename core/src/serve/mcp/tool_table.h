#pragma once

#include <vector>

#include "mcp/tool.h"

// The rows of the tool table, by subject. Each row stands with its handler, which reads the arguments and calls the
// operation. To add a tool, add a row here and its entry in tools.json, at its place in the list that agents see.
namespace tavro {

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
