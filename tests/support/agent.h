#pragma once

#include <string>

#include "support/server.h"

namespace tavro::test {

// An agent of one person, as it talks to the server.
class Agent {
  public:
    // The slug names a workspace of the desktop application; without one the agent works in the default workspace.
    Agent(ServerProcess& server, std::string person, std::string slug = "")
        : server_(server), person_(std::move(person)), slug_(std::move(slug)) {}

    // The tool's answer; its refusal as a text.
    Json call(const std::string& tool, const Json& arguments) {
        const Json message = {{"jsonrpc", "2.0"},
                              {"id", 1},
                              {"method", "tools/call"},
                              {"params", {{"name", tool}, {"arguments", arguments}}}};
        const auto answer = server_.send("POST", "/mcp", kServiceToken, json_text(message),
                                         {{"x-tavro-person", person_}, {"x-tavro-local-workspace", slug_}});
        const auto result = parse_json(answer.body).value().at("result");
        return result.contains("isError") ? result["content"][0]["text"] : result["structuredContent"];
    }

  private:
    ServerProcess& server_;
    const std::string person_, slug_;
};

}  // namespace tavro::test
