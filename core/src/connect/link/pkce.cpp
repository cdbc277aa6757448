/*
 * Makes the random verifier of a sign-in and derives the challenge from it, which also serves as
 * the nonce in the request and in the check of the tokens.
 */
#include "link/pkce.h"

#include <algorithm>

#include "base/crypto.h"
#include "base/text.h"

namespace tavro {

std::string random_token(std::size_t byte_count) { return base64url(random_bytes(byte_count)); }

// The hash is taken over the verifier's text as it is sent, not over the random bytes behind it.
std::string pkce_challenge(std::string_view verifier) { return base64url(bytes_of(sha256(verifier))); }

Pkce make_pkce(std::size_t verifier_bytes) {
    // RFC 7636 asks for 43 to 128 characters, so 32 to 96 bytes fit: 32 give 43.
    const auto verifier = random_token(verifier_bytes);
    return {verifier, pkce_challenge(verifier)};
}

net::Url with_nonce(const net::Url& request, const std::string& challenge) {
    auto fields = net::form_decode(request.query().value_or(""));
    if (std::erase_if(fields, [](const auto& field) { return field.first == "nonce"; }) > 0) {
        fields.emplace_back("nonce", challenge);
        return net::Url::parse(request.origin() + request.path()).value().with_query_fields(fields);
    }
    const bool asks_who = std::ranges::any_of(fields, [](const auto& field) {
        return field.first == "scope" && contains(split(field.second, ' '), "openid");
    });
    return asks_who ? request.with_query_fields({{"nonce", challenge}}) : request;
}

bool has_own_nonce(const TokenAnswer& answer, std::string_view verifier) {
    return answer.nonce.empty() || answer.nonce == pkce_challenge(verifier);
}

}  // namespace tavro
