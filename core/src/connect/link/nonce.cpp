/*
 * Ties the tokens of an OpenID sign-in to its request: the challenge goes out in the address, and
 * the check derives it again from the verifier.
 */
#include "link/nonce.h"

#include <algorithm>

#include "base/text.h"
#include "link/pkce.h"

namespace tavro {

net::Url with_nonce(const net::Url& request, const std::string& challenge) {
    auto fields = net::form_decode(request.query().value_or(""));
    // Duplicates go as well, so exactly one nonce is left.
    if (std::erase_if(fields, [](const auto& field) { return field.first == "nonce"; }) > 0) {
        fields.emplace_back("nonce", challenge);
        return net::Url::parse(request.origin() + request.path()).value().with_query_fields(fields);
    }
    // Whole words count: "openid email" matches, "openid2" does not.
    const bool asks_who = std::ranges::any_of(fields, [](const auto& field) {
        return field.first == "scope" && contains(split(field.second, ' '), "openid");
    });
    return asks_who ? request.with_query_fields({{"nonce", challenge}}) : request;
}

bool has_own_nonce(const TokenAnswer& answer, std::string_view verifier) {
    return answer.nonce.empty() || answer.nonce == pkce_challenge(verifier);
}

}  // namespace tavro
