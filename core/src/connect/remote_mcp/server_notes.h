#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

namespace tavro {

// What the window is told of the last probe of a remote MCP server and of the last sign-in to it. It lives in memory
// only. Safe to share between threads.
class ServerNotes {
  public:
    // Why the last probe or sign-in failed; empty when it had nothing to tell.
    void record_server_failure(std::string_view address, std::string_view text);
    std::string last_server_failure(std::string_view address) const;

    // None is recorded while a sign-in is under way.
    void record_sign_in_outcome(std::string_view workspace, std::string_view address,
                                std::optional<std::string> outcome);
    std::optional<std::string> last_sign_in_outcome(std::string_view workspace, std::string_view address) const;

  private:
    using Texts = std::map<std::string, std::string>;
    void put(Texts& texts, const std::string& key, std::optional<std::string> text);
    std::optional<std::string> find(const Texts& texts, const std::string& key) const;

    mutable std::mutex mutex_;
    Texts server_failures_, sign_in_outcomes_;
};

}  // namespace tavro
