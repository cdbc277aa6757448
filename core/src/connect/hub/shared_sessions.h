#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json_view.h"
#include "net/public_address.h"

namespace tavro {

// A person's sign-in at a site, as their companion sent it for one workspace. It serves no other workspace, whose
// people may be others, and no other host of the site: customers of one service often have a host each.
struct SharedSession {
    std::string workspace, host;
    std::string cookies, headers;  // the JSON texts of objects from names to values
};

// The session of a "share" message. Absent when its address is refused, or it has more than a request could carry.
std::optional<SharedSession> read_shared_session(std::string workspace, JsonView message, net::LocalAddresses local);

// The sessions that people share, in memory only: of each person the newest 100, as far as they fit into 16 MB.
class SharedSessions {
  public:
    // Replaces the person's earlier session of that host in that workspace.
    void add(const std::string& person, SharedSession session);
    // Null when the person shares none for that host.
    std::shared_ptr<const SharedSession> hub_shared_session(const std::string& person, std::string_view workspace,
                                                            std::string_view host);
    void hub_forget_shared_session(const std::string& person, std::string_view workspace, std::string_view host);
    // Whether the person shares the session of any host of the site with the workspace.
    bool shares_for_site(const std::string& person, std::string_view workspace, std::string_view site);
    // Those of all workspaces, each once.
    std::vector<std::string> hosts(const std::string& person);

  private:
    std::mutex mutex_;
    std::map<std::string, std::vector<std::shared_ptr<const SharedSession>>> by_person_;  // the oldest first
};

}  // namespace tavro
