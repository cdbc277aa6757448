#pragma once

#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "net/client.h"
#include "net/url.h"
#include "remote_mcp/server_notes.h"
#include "sign_in/live_connectors.h"
#include "store/store.h"

// A person's sign-in to a remote MCP server: an authorization code with PKCE, through their browser.
namespace tavro {

class GatewayLink;

// The vendor's part in these sign-ins.
struct SignInAddresses {
    std::string redirect;         // where the authorization server sends the browser
    std::string client_metadata;  // our client-identity document
    bool announced = true;        // the account service is told of each sign-in, which tests can do without
};

struct SignInServices {
    const SignInAddresses& addresses;
    net::HttpClient& http;
    LiveConnectors& connectors;
    ServerNotes& notes;
    Store& store;
    std::stop_token cancel;
};

// The authorization server offers no way to get a client identity.
class NeedsSetup : public Error {
  public:
    NeedsSetup() : Error("Needs setup by Tavro: this server does not offer an automatic sign-in yet.") {}
};

// The scope by which a provider is asked for a refresh token. Some refuse it.
inline constexpr const char* kOfflineAccess = "offline_access";

// Answers {authorization_url, kind, expires_in}. The browser returns through the vendor's account service, which is why
// the link must be signed in; it is null outside local mode. The scope `refused` is not asked for.
Json start_mcp_sign_in(const SignInServices& services, GatewayLink* link, const std::string& address,
                       std::string_view refused = {});

// Whether the query of a browser's return belongs to a sign-in that began in this workspace. Never fails.
bool is_mcp_sign_in_pending(Store& store, const net::FormFields& query);

struct SignInEnd {
    net::Response page;
    std::string_view outcome;  // "ok", "cancelled", "refused" or "unreachable"; empty while the sign-in goes on
    std::string reason;        // the provider's own for a refusal; empty when it gave none
};

// Takes the query of the browser's return. Its `state` is the only key, and is spent whatever the outcome. Where the
// provider refuses lasting access, the page leads the browser to a sign-in without it, and there is no outcome yet.
SignInEnd finish_mcp_sign_in(const SignInServices& services, GatewayLink* link, const net::FormFields& query);

// The scopes to ask for: those that look like reading, else those that look harmless, and "offline_access".
std::vector<std::string> sign_in_scopes(const std::vector<std::string>& offered);

}  // namespace tavro
