#pragma once

#include <cstddef>
#include <string>
#include <string_view>

// Proof Key for Code Exchange (RFC 7636, method S256), for every sign-in that runs through a browser.
namespace tavro {

// So many bytes from the secure random source, in base64url without padding.
std::string random_token(std::size_t byte_count);

std::string pkce_challenge(std::string_view verifier);

struct Pkce {
    std::string verifier;  // stays here until the code is exchanged
    std::string challenge;
};
Pkce make_pkce(std::size_t verifier_bytes);

}  // namespace tavro
