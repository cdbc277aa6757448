/*
 * Starts the built server on a loopback port, with its output in a log file, and sends it HTTP
 * requests. The constructor does not wait for the server to listen, so `healthy` has to succeed
 * before a test calls `send`.
 */
#include "support/server.h"

#include <chrono>

#include "net/unused_port.h"
#include "support/programs.h"

namespace tavro::test {

namespace {

Child start_server(Environment environment, const std::filesystem::path& folder, int port) {
    // A value that the caller has already set is kept, so a given TAVRO_DATA_DIR wins over
    // `folder`. The log stays in `folder` either way.
    environment.insert({{"PATH", "/usr/bin:/bin"},
                        {"TAVRO_DATA_DIR", folder},
                        {"TAVRO_MASTER_KEY", kMasterKey},
                        {"CORE_SERVICE_TOKEN", kServiceToken},
                        {"CORE_ADMIN_TOKEN", kAdminToken},
                        {"CORE_PROVISION_TOKEN", kProvisionToken},
                        {"CORE_BIND", "127.0.0.1"},
                        {"CORE_PORT", std::to_string(port)}});
    return Child(
        {.arguments = {built_file("tavro-core")}, .environment = std::move(environment), .log = folder / "output.log"});
}

}  // namespace

ServerProcess::ServerProcess(Environment environment)
    : port_(net::unused_port()),
      base_("http://127.0.0.1:" + std::to_string(port_)),
      child_(start_server(std::move(environment), folder_.path(), port_)) {}

bool ServerProcess::healthy() {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    while (std::chrono::steady_clock::now() < deadline) {
        try {
            // The first answer decides: a status other than 200 gives false at once, and only a
            // failed request is tried again.
            return client_.send({.url = url("/health")}).status == 200;
        } catch (const Error&) {
            // This is both the pause between attempts and the check that ends the wait early when
            // the program has exited.
            if (child_.wait_for(std::chrono::milliseconds(5))) return false;
        }
    }
    return false;
}

std::string ServerProcess::output() const { return read_file(folder_.path() / "output.log"); }

net::Response ServerProcess::send(const std::string& method, const std::string& path, const std::string& token,
                                  const std::string& body, net::Headers headers) {
    if (!token.empty()) headers.add("authorization", "Bearer " + token);
    if (!body.empty()) headers.add("content-type", "application/json");
    return client_.send(
        {.method = method, .url = url(path), .headers = std::move(headers), .body = body, .timeout = net::kNoTimeout});
}

}  // namespace tavro::test
