#include "link/token_client.h"

#include "base/crypto.h"
#include "base/json_view.h"

namespace tavro {

namespace {

std::string error_code(const SignInAnswer& answer) {
    const auto json = parse_json(answer.text).value_or(nullptr);
    return answer.accepted() ? "" : JsonView(json).text("error");
}

// A provider that refuses a request without a word of the reason may mean the client's secret too.
bool may_refuse_client(const SignInAnswer& answer) {
    const bool refused = answer.status == 400 || answer.status == 401 || answer.status == 403;
    return refuses_client(answer) || (refused && error_code(answer).empty());
}

// The standard has both texts encoded like those of a form.
std::string basic_credentials(const TokenClient& client) {
    auto pair = net::form_encode({{client.id, client.secret}});
    pair[pair.find('=')] = ':';
    return base64(pair);
}

SignInAnswer send_as(const TokenClient& client, net::FormFields fields, const PostForm& post) {
    if (client.method == kSecretInHeader && !client.secret.empty())
        return post(fields, {{"Authorization", "Basic " + basic_credentials(client)}});
    fields.emplace_back("client_id", client.id);
    if (!client.secret.empty()) fields.emplace_back("client_secret", client.secret);
    return post(fields, {});
}

}  // namespace

SignInAnswer ask_as_client(TokenClient& client, const net::FormFields& fields, const PostForm& post) {
    auto answer = send_as(client, fields, post);
    if (client.secret.empty() || !may_refuse_client(answer)) return answer;
    auto other = client;
    other.method = client.method == kSecretInHeader ? kSecretInBody : kSecretInHeader;
    auto second = send_as(other, fields, post);
    // An endpoint that does not look for the secret there misses the client in the request.
    if (error_code(second) == "invalid_request") return answer;
    // Of two refusals the one that names the client says more.
    if (may_refuse_client(second)) return refuses_client(answer) ? answer : second;
    if (second.accepted()) client = std::move(other);
    return second;
}

bool refuses_client(const SignInAnswer& answer) {
    const auto error = error_code(answer);
    return error == "invalid_client" || (answer.status == 401 && error == "unauthorized_client");
}

}  // namespace tavro
