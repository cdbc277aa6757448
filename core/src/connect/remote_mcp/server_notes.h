#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "base/shared_map.h"
#include "base/text.h"
#include "definitions/addresses.h"

namespace tavro {

// What the window is told of the last probe of a remote MCP server and of the last sign-in to it. It lives in memory
// only. Safe to share between threads.
class ServerNotes {
  public:
    // Why the last probe or sign-in failed; empty when it had nothing to tell.
    void record_server_failure(std::string_view address, std::string_view text) {
        failures_.remember(mcp_server_of(address), std::string(first_chars(text, 200)));
    }
    std::string last_server_failure(std::string_view address) const {
        return failures_.find(mcp_server_of(address)).value_or("");
    }

    // Empty while a sign-in is under way.
    void record_sign_in_outcome(const std::string& workspace, std::string_view address, std::string_view outcome) {
        outcomes_.remember({workspace, mcp_server_of(address)}, std::string(outcome));
    }
    std::string last_sign_in_outcome(const std::string& workspace, std::string_view address) const {
        return outcomes_.find({workspace, mcp_server_of(address)}).value_or("");
    }

  private:
    SharedMap<std::string, std::string> failures_;
    SharedMap<std::pair<std::string, std::string>, std::string> outcomes_;
};

}  // namespace tavro
