#include "link/nonce.h"

#include <algorithm>

#include "base/text.h"
#include "link/pkce.h"

namespace tavro {

void add_nonce(net::FormFields& request, const std::string& challenge) {
    const auto scope = std::ranges::find(request, "scope", &net::FormFields::value_type::first);
    if (scope != request.end() && contains(split(scope->second, ' '), "openid"))
        request.emplace_back("nonce", challenge);
}

bool has_own_nonce(const TokenAnswer& answer, std::string_view verifier) {
    return answer.nonce.empty() || answer.nonce == pkce_challenge(verifier);
}

}  // namespace tavro
