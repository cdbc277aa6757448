#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <algorithm>

#include "base/time.h"
#include "connectors/addresses.h"
#include "link/result_page.h"
#include "net/url.h"
#include "remote_mcp/auth_requests.h"
#include "remote_mcp/pending_sign_ins.h"
#include "remote_mcp/server_connector.h"
#include "remote_mcp/sign_in.h"

namespace tavro {

namespace {

constexpr const char* kProviderRefused = "The provider refused the sign-in. Nothing was connected.";

// Ends a sign-in with the sentence and the status of its page.
class NotConnected : public Error {
  public:
    NotConnected(int status, const std::string& sentence) : Error(sentence), status_(status) {}

    SignInEnd end() const {
        auto page = oauth_result_response({.title = "Not connected", .message = what()});
        page.status = status_;
        return {std::move(page), status_ == 200 ? "cancelled" : status_ == 502 ? "unreachable" : "refused"};
    }

  private:
    int status_;
};

std::optional<std::string> parameter(const net::FormFields& query, std::string_view name) {
    const auto found = std::ranges::find(query, name, &net::FormFields::value_type::first);
    return found == query.end() ? std::nullopt : std::optional(found->second);
}

std::optional<McpOAuthState> take_pending(Store& store, const net::FormFields& query) try {
    return store_mcp_oauth_state_take(store, hex(sha256(parameter(query, "state").value_or(""))));
} catch (const Error& error) {
    spdlog::warn("a pending sign-in to an MCP server is not read: {}", error.what());
    return std::nullopt;
}

std::string checked_code(const McpOAuthState& pending, const net::FormFields& query) {
    if (pending.expires < unix_seconds())
        throw NotConnected(400, "This sign-in took too long. Go back to Tavro and start again.");
    if (parameter(query, "error")) throw NotConnected(200, "The sign-in was cancelled. Nothing was connected.");
    const auto issuer = parameter(query, "iss");
    if (issuer && net::without_trailing_slashes(*issuer) != net::without_trailing_slashes(pending.grant.issuer))
        throw NotConnected(400, "The sign-in answer came from an unexpected server. Nothing was connected.");
    if (!issuer && pending.iss_param)
        throw NotConnected(400, "The sign-in answer was incomplete. Nothing was connected.");
    auto code = parameter(query, "code").value_or("");
    if (code.empty()) throw NotConnected(400, "The sign-in answer had no code. Nothing was connected.");
    return code;
}

AccessToken exchange_code(const SignInServices& services, const McpOAuthState& pending, const std::string& code) {
    const auto& grant = pending.grant;
    net::FormFields fields = {{"grant_type", "authorization_code"},          {"code", code},
                              {"redirect_uri", services.addresses.redirect}, {"client_id", grant.client_id},
                              {"code_verifier", pending.verifier},           {"resource", grant.resource}};
    add_client_secret(fields, grant);
    try {
        const Json answer =
            AuthClient(services.http, services.cancel).provider_token_request(grant.token_endpoint, fields);
        return mcp_tokens_in(answer);
    } catch (const NoTokenAnswer&) {
        throw NotConnected(502, kProviderRefused);
    } catch (const Error& error) {
        forget_unknown_client(services.store, grant.issuer, error.what());
        throw NotConnected(403, kProviderRefused);
    }
}

void save(const SignInServices& services, const McpOAuthState& pending, const AccessToken& token) try {
    mcp_connector_from_sign_in(services.connectors, services.store, pending.url, services.cancel);
    const auto connection = mcp_server_connection(services.store, pending.url);
    if (!connection) throw Error("its connector changed meanwhile");
    McpTokens(services.http, services.connectors, services.store, services.cancel)
        .save_sign_in(*connection, pending.grant, token);
} catch (const Error& error) {
    spdlog::warn("a sign-in to an MCP server is not saved: {}", error.what());
    throw NotConnected(500, "Tavro could not save the sign-in. Nothing was connected.");
}

SignInEnd connect(const SignInServices& services, const McpOAuthState& pending, const net::FormFields& query) try {
    const auto token = exchange_code(services, pending, checked_code(pending, query));
    if (token.value.empty()) throw NotConnected(403, "The provider gave no access. Nothing was connected.");
    save(services, pending, token);
    const auto host = host_of(pending.url).value_or("");
    const auto message = fmt::format("Tavro is now connected to {}.", host);
    return {oauth_result_response({host, true, "You're connected", message, true}), "ok"};
} catch (const NotConnected& failure) {
    return failure.end();
}

}  // namespace

SignInEnd finish_mcp_sign_in(const SignInServices& services, const net::FormFields& query) {
    const auto pending = take_pending(services.store, query);
    if (!pending)
        return NotConnected(400, "This sign-in link is not valid any more. Go back to Tavro and start again.").end();
    forget_unknown_client(services.store, pending->grant.issuer, parameter(query, "error").value_or(""));
    auto end = connect(services, *pending, query);
    services.notes.record_sign_in_outcome(pending->url, std::string(end.outcome));
    return end;
}

}  // namespace tavro
