#pragma once

#include <optional>
#include <string>

#include "base/json.h"
#include "base/process.h"
#include "net/client.h"
#include "net/url.h"
#include "support/server.h"

namespace tavro::test {

inline const std::string kStandInAccount = "owner@stand-in.example";

// The program tavro-stand-in as a process, listening on a free port, with a state folder of its own:
//
//   StandInProcess vendor;
//   ServerProcess server(vendor.server_environment());
//   ASSERT_TRUE(server.healthy());
//   sign_in(server);
class StandInProcess {
  public:
    explicit StandInProcess(const std::string& account = kStandInAccount) { restart(account); }

    // Kills it without warning and starts it again on the same port and folder. Fails with what the program said when
    // it refuses to start.
    void restart(const std::string& account = kStandInAccount);
    // It is away until the next restart.
    void stop() { child_.reset(); }

    std::string url(const std::string& path = "") const { return address_ + path; }
    std::filesystem::path state() const { return folder_.path() / "state"; }
    // For a server in local mode that uses this stand-in, with a browser that follows every address.
    Environment server_environment(Environment more = {}) const;

    net::Response send(const std::string& method, const std::string& path, const std::string& token = {},
                       const Json& body = {});
    net::Response post_form(const std::string& path, const net::FormFields& fields);
    // Signs in as a client of its own and gives the token answer: `access_token`, `refresh_token`.
    Json tokens();

  private:
    TempFolder folder_;
    std::string address_;
    std::optional<Child> child_;
    net::HttpClient client_;
};

// The value of a field in the query of a redirect's location; empty when there is none.
std::string redirect_field(const net::Response& redirect, std::string_view name);

// The answer of GET /local/status.
Json link_status(ServerProcess& server);
// Signs the server in to its account service and waits until its relay is connected. Fails when that does not happen.
void sign_in(ServerProcess& server);

}  // namespace tavro::test
