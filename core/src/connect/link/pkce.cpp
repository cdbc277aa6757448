#include "link/pkce.h"

#include "base/crypto.h"

namespace tavro {

std::string random_token(std::size_t byte_count) { return base64url(random_bytes(byte_count)); }

std::string pkce_challenge(std::string_view verifier) { return base64url(bytes_of(sha256(verifier))); }

Pkce make_pkce(std::size_t verifier_bytes) {
    const auto verifier = random_token(verifier_bytes);
    return {verifier, pkce_challenge(verifier)};
}

}  // namespace tavro
