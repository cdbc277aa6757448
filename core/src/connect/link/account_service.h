#pragma once

#include <chrono>
#include <optional>
#include <stop_token>
#include <string>

#include "base/json.h"
#include "net/client.h"
#include "net/url.h"

namespace tavro {

inline constexpr const char* kServiceUnreachable = "the Tavro service is not reachable";

struct ServiceRequest {
    std::string method = "GET";
    std::string path;
    std::string token = {};  // sent as the bearer token unless it is empty
    // The body is one of these two; there is none when the first is null and the second empty.
    Json json = {};
    net::FormFields form = {};
};

struct ServiceAnswer {
    int status;
    Json body;  // the empty object when the body is no JSON or broke off
};

// Sends requests to the vendor's account service. Redirects are answers like any other.
class AccountService {
  public:
    AccountService(net::HttpClient& http, std::string address, std::chrono::milliseconds timeout,
                   std::stop_token stop = {})
        : http_(http), address_(std::move(address)), timeout_(timeout), stop_(std::move(stop)) {}

    const std::string& address() const { return address_; }

    // Absent when no answer came.
    std::optional<ServiceAnswer> send(const ServiceRequest& request) const;

    // The address of one of the service's pages, for a browser. Fails with "service address invalid".
    std::string page(std::string_view path, const net::FormFields& query) const;

  private:
    net::HttpClient& http_;
    const std::string address_;
    const std::chrono::milliseconds timeout_;
    const std::stop_token stop_;
};

}  // namespace tavro
