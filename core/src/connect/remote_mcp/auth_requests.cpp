#include "remote_mcp/auth_requests.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "base/version.h"
#include "net/public_address.h"
#include "net/url.h"

namespace tavro {

namespace {

constexpr std::chrono::seconds kTimeLimit{15};
constexpr std::size_t kLongestAnswer = 1'000'000, kLongestErrorCode = 40;
constexpr const char* kJsonType = "application/json";
constexpr const char* kFormType = "application/x-www-form-urlencoded";

// `whose` begins the sentence of a failure. A request that got no head fails with its ClientError.
net::ClientResponse whole_answer(net::HttpClient& http, const net::ClientRequest& request, std::string_view whose) {
    try {
        return http.send(request);
    } catch (const net::ClientError& error) {
        if (!error.head()) throw;
        throw Error(
            fmt::format("{} answer {}", whose, error.kind() == net::Failure::TooLarge ? "is too large" : "was cut"));
    }
}

Json json_of(std::string_view body, std::string_view whose) {
    auto json = parse_json(clean_utf8(body));
    if (!json) throw Error(fmt::format("{} answer is not JSON", whose));
    return std::move(*json);
}

// Empty when there is none, or when it repeats a secret that was sent, as a few providers do with what they refuse.
std::string error_code(JsonView refusal, const net::FormFields& fields, const TokenClient& client) {
    constexpr std::string_view kSecretFields[] = {"code", "code_verifier", "refresh_token"};
    const auto code = refusal.text("error");
    const auto repeats = [&](std::string_view secret) { return !secret.empty() && code.find(secret) != code.npos; };
    const bool repeats_field = std::ranges::any_of(fields, [&](const auto& field) {
        return std::ranges::count(kSecretFields, field.first) > 0 && repeats(field.second);
    });
    return repeats_field || repeats(client.secret) ? "" : std::string(first_chars(code, kLongestErrorCode));
}

}  // namespace

net::Url AuthClient::oauth_check_provider_address(std::string_view address) const {
    if (!net::Url::parse(address)) throw Error("a provider address is not valid");
    const auto url = net::parse_secure_address(address, http_.local_addresses());
    if (!url || url->fragment()) throw Error("a provider address must be https, public, without credentials");
    try {
        net::check_public_host(*url, http_.local_addresses(), cancel_, deadline_after(kTimeLimit));
    } catch (const net::ClientError& refusal) {
        // Callers take a ClientError for a request that was sent and failed.
        throw Error(refusal.what());
    }
    return *url;
}

Json AuthClient::get_provider_json(std::string_view address) const try {
    return read_provider_json(get(oauth_check_provider_address(address), kJsonType));
} catch (const net::ClientError&) {
    throw Error("a provider could not be reached");
}

Json AuthClient::post_provider_json(const net::Url& url, const Json& body) const {
    return read_provider_json(post(url, kJsonType, kJsonType, json_text(body)));
}

SignInAnswer AuthClient::post_as_client(std::string_view endpoint, const net::FormFields& fields, TokenClient& client,
                                        std::chrono::seconds timeout) const {
    const auto url = oauth_check_provider_address(endpoint);
    return ask_as_client(client, fields, [&](const auto& sent, const net::Headers& headers) {
        auto request = post(url, kJsonType, kFormType, net::form_encode(sent));
        for (const auto& [name, value] : headers) request.headers.add(name, value);
        request.timeout = timeout;
        request.on_head = [](const net::Response& head) {
            if (head.status / 100 == 3) throw Error("the provider redirected the token request: refused");
            return true;
        };
        auto reply = whole_answer(http_, request, "the provider's");
        return SignInAnswer{reply.status, std::move(reply.body)};
    });
}

Json AuthClient::provider_token_request(std::string_view endpoint, const net::FormFields& fields,
                                        TokenClient& client) const try {
    const auto answer = post_as_client(endpoint, fields, client, kTimeLimit);
    Json json = json_of(answer.text, "the provider's");
    if (answer.status < 400) return json;
    const GrantRefused refused(error_code(json, fields, client));
    // A provider in trouble has not judged the grant.
    if (answer.status >= 500 && refused.refusal == GrantRefusal::passing) throw Error(refused.what());
    throw refused;
} catch (const net::ClientError&) {
    throw NoTokenAnswer();
}

net::Response AuthClient::post_for_refusal(const net::Url& url, const Json& body, const char* accept) const try {
    auto request = post(url, accept, kJsonType, json_text(body));
    request.on_head = [](const net::Response& head) { return head.status >= 400; };
    return http_.send(request);
} catch (const net::ClientError& error) {
    if (!error.head()) throw;
    return *error.head();
}

net::ClientRequest AuthClient::get(const net::Url& url, const char* accept) const {
    return {.url = url.text(),
            .headers = {{"Accept", accept}, {"User-Agent", kUserAgent}},
            .timeout = kTimeLimit,
            .cancel = cancel_,
            .max_bytes = kLongestAnswer,
            .public_only = true};
}

net::ClientRequest AuthClient::post(const net::Url& url, const char* accept, const char* type, std::string body) const {
    auto request = get(url, accept);
    request.method = "POST";
    request.headers.add("Content-Type", type);
    request.body = std::move(body);
    return request;
}

Json AuthClient::read_provider_json(net::ClientRequest request) const {
    request.on_head = [](const net::Response& head) {
        if (head.status / 100 == 3) throw Error("a provider redirected a request: redirects are refused");
        return true;
    };
    const auto answer = whole_answer(http_, request, "a provider's");
    if (!net::is_success(answer)) throw ProviderRefusal(answer.status, reason_in(answer.body));
    return json_of(answer.body, "a provider's");
}

}  // namespace tavro
