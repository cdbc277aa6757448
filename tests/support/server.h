#pragma once

#include <sys/types.h>

#include <string>

#include "base/json.h"
#include "base/process.h"
#include "net/client.h"
#include "support/space.h"

namespace tavro::test {

inline const std::string kServiceToken(30, 's');
inline const std::string kAdminToken(30, 'a');
inline const std::string kProvisionToken(30, 'p');

using tavro::Environment;

// The real program as a process, on a free port and in a folder of its own unless the environment names one.
class ServerProcess {
  public:
    explicit ServerProcess(Environment environment = {});
    ServerProcess(const ServerProcess&) = delete;
    ServerProcess& operator=(const ServerProcess&) = delete;

    // Waits until /health answers; false when the program ended before.
    bool healthy();
    void signal(int number) const { child_.signal(number); }
    // Waits for its end and gives the exit status.
    int wait() { return child_.wait(); }
    // What it wrote on standard output and standard error.
    std::string output() const;

    std::string url(const std::string& path) const { return base_ + path; }
    const std::filesystem::path& folder() const { return folder_.path(); }
    pid_t pid() const { return child_.pid(); }
    int port() const { return port_; }

    net::Response send(const std::string& method, const std::string& path, const std::string& token,
                       const std::string& body = {}, net::Headers headers = {});

  private:
    TempFolder folder_;
    int port_;
    std::string base_;
    Child child_;
    net::HttpClient client_;
};

}  // namespace tavro::test
