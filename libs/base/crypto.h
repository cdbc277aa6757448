#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

struct evp_md_ctx_st;

namespace tavro {

using Digest = std::array<std::uint8_t, 32>;

Digest sha256(std::string_view bytes);

// The SHA-256 digest of bytes that arrive in pieces.
class Sha256Stream {
  public:
    Sha256Stream();

    void add(std::string_view bytes);
    // Nothing may be added afterwards.
    Digest finish();

  private:
    std::unique_ptr<evp_md_ctx_st, void (*)(evp_md_ctx_st*)> context_;
};

Digest hmac_sha256(std::string_view key, std::string_view message);
// HKDF-SHA256 (RFC 5869) without a salt, for an output of 32 bytes.
Digest hkdf_sha256(std::string_view keying_material, std::string_view info);

// From the system's secure random source.
std::string random_bytes(std::size_t count);
std::string random_hex(std::size_t byte_count);

// Lower-case hexadecimal.
std::string hex(std::string_view bytes);
std::string hex(const Digest& digest);
// Either case; absent when the text is not pairs of hexadecimal digits.
std::optional<std::string> unhex(std::string_view text);

// With padding. Reading takes a text with or without it, and no other character, white space included.
std::string base64(std::string_view bytes);
std::optional<std::string> unbase64(std::string_view text);
// Without padding. Reading is strict: it takes exactly the text that writing gives.
std::string base64url(std::string_view bytes);
std::optional<std::string> unbase64url(std::string_view text);
// The same in upper case: RFC 4648.
std::string base32(std::string_view bytes);
std::optional<std::string> unbase32(std::string_view text);

// AES-256-GCM. The key has 32 bytes and the nonce 12; a nonce must never be used twice with one key.
struct GcmParameters {
    std::string_view key;
    std::string_view nonce;
    std::string_view associated = {};  // authenticated, but not part of the result
};
// The cipher text followed by its tag of 16 bytes.
std::string aes_gcm_seal(const GcmParameters& parameters, std::string_view plain);
// Absent when the text was cut, altered or made with other parameters.
std::optional<std::string> aes_gcm_open(const GcmParameters& parameters, std::string_view sealed);

// Takes the same time wherever the digests differ.
bool equal_digests(const Digest& a, const Digest& b);

inline std::string_view bytes_of(const Digest& digest) {
    return {reinterpret_cast<const char*>(digest.data()), digest.size()};
}

}  // namespace tavro
