#include "definitions/addresses.h"

#include <fmt/format.h>

#include "base/error.h"
#include "base/text.h"
#include "definitions/connector.h"
#include "net/public_address.h"

namespace tavro {

namespace {

// A resolver that never answers must not keep the workspace's definitions locked.
constexpr std::chrono::seconds kLookUpLimit{20};

std::string_view how_to_allow(const AddressRule& rule) {
    return rule.can_be_changed ? " (a server that is started with TAVRO_ALLOW_LOCAL=1 allows it)" : "";
}

}  // namespace

net::Url check_written_address(std::string_view text, std::string_view label, const AddressRule& rule) {
    const auto url = net::parse_secure_address(text, net::LocalAddresses::allowed);
    if (!url || url->fragment()) refuse_address(label);
    if (!net::parse_secure_address(text, rule)) refuse_address(label, how_to_allow(rule));
    return *url;
}

std::string check_address(std::string_view given, std::string_view label, const AddressRule& rule,
                          const std::stop_token& cancel) {
    const auto text = trim(given);
    const auto url = check_written_address(text, label, rule);
    try {
        net::check_public_host(url, rule, cancel, deadline_after(kLookUpLimit));
    } catch (const net::ClientError& error) {
        if (error.kind() != net::Failure::AddressRefused) throw;
        throw Error(fmt::format("{}{}", error.what(), how_to_allow(rule)));
    }
    return std::string(text);
}

void refuse_address(std::string_view label, std::string_view more) {
    throw Error(fmt::format("{}: an https address without credentials{}", label, more));
}

std::string origin_of(std::string_view address) {
    const auto url = net::Url::parse(address);
    return url ? url->origin() : std::string(address);
}

std::string mcp_server_of(std::string_view address) {
    const auto text = net::without_trailing_slashes(trim(address));
    const auto url = net::Url::parse(text);
    return url ? url->origin() + url->target() : std::string(text);
}

std::optional<std::string> host_of(std::string_view address) {
    const auto url = net::Url::parse(address);
    return url ? std::optional(url->host()) : std::nullopt;
}

std::optional<std::string> provider_host(const ConnectorSpec& spec) {
    return host_of((is_mcp_connector(spec) ? spec.mcp_url : spec.base_url).value_or(""));
}

Json sign_in_request(const ConnectorSpec& spec) {
    const auto& auth = spec.auth;
    const auto kind = sign_in_kind(spec);
    if (kind == SignInKind::session) return Json::array({"session", auth.cookies_secret, auth.headers_secret});
    if (kind == SignInKind::login_exchange) {
        return Json::array({"login", auth.login_url, *auth.login_headers, auth.form, *auth.body, auth.user_secret,
                            auth.password_secret});
    }
    if (kind != SignInKind::oauth2) return nullptr;
    // When a person signs in, the scopes are not in this request but in the link that the person opens.
    const auto scopes = needs_authorization(spec) ? Json() : or_null(auth.scopes);
    return Json::array(
        {"oauth2", auth.grant, auth.token_url, auth.client_id_secret, auth.client_secret_secret, scopes});
}

// A new way of sending a secret is judged here too. (Definitions.BindSecretsToTheOriginsThatTheyWereEnteredFor)
bool sends_secrets_elsewhere(const ConnectorSpec& stored, const ConnectorSpec& changed) {
    const auto places = [](const ConnectorSpec& spec) {
        // Code may only read at a web API, but each request to an MCP server is a POST to its very address.
        return Json::array({origin_of(spec.base_url.value_or("")), or_null(spec.mcp_url), sign_in_request(spec)});
    };
    return places(stored) != places(changed);
}

}  // namespace tavro
