#pragma once

#include <fmt/format.h>

#include <stop_token>
#include <string>
#include <string_view>

#include "base/cancel.h"
#include "base/error.h"
#include "base/json_view.h"
#include "link/token_client.h"
#include "net/client.h"
#include "net/url.h"
#include "remote_mcp/refusals.h"

// The requests of discovery and sign-in towards remote MCP servers and their authorization servers. Addresses and
// answers both come from outside. Every failure is an Error whose text holds no token.
namespace tavro {

// A token endpoint gave no answer.
class NoTokenAnswer : public Error {
  public:
    NoTokenAnswer() : Error("the provider could not be reached") {}
};

// A token endpoint refused a grant. The text is its error code, or "refused" when it gave none.
class GrantRefused : public Error {
  public:
    explicit GrantRefused(const std::string& code)
        : Error(code.empty() ? "refused" : code), refusal(grant_refusal(code)) {}
    const GrantRefusal refusal;
};

// A provider answered a request with another status than 2xx.
class ProviderRefusal : public Error {
  public:
    ProviderRefusal(int status, std::string reason)
        : Error(fmt::format("a provider answered HTTP {}", status)), reason(std::move(reason)) {}
    const std::string reason;  // the provider's own; empty when it gave none
};

class AuthClient {
  public:
    AuthClient(net::HttpClient& http, std::stop_token cancel) : http_(http), cancel_(std::move(cancel)) {}

    // The address rule: https, public, and without credentials or a fragment. It holds for every address before it is
    // contacted or handed to a browser.
    net::Url oauth_check_provider_address(std::string_view address) const;

    Json get_provider_json(std::string_view address) const;
    // A failure to get any answer is a ClientError, for the caller to word.
    Json post_provider_json(const net::Url& url, const Json& body) const;

    // Sends the fields to an endpoint for tokens. A failure to get any answer is a ClientError.
    SignInAnswer post_as_client(std::string_view endpoint, const net::FormFields& fields, TokenClient& client,
                                std::chrono::seconds timeout) const;
    // A grant at a token endpoint. Fails with GrantRefused, or with NoTokenAnswer when there is none.
    Json provider_token_request(std::string_view endpoint, const net::FormFields& fields, TokenClient& client) const;

    // Reads the body of a refusal alone, as far as it comes. Fails with a ClientError when no head comes.
    net::Response post_for_refusal(const net::Url& url, const Json& body, const char* accept) const;

    bool cancelled() const { return cancel_.stop_requested(); }

  private:
    net::ClientRequest get(const net::Url& url, const char* accept) const;
    net::ClientRequest post(const net::Url& url, const char* accept, const char* type, std::string body) const;
    Json read_provider_json(net::ClientRequest request) const;

    net::HttpClient& http_;
    const std::stop_token cancel_;
};

}  // namespace tavro
