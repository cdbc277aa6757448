#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/crypto.h"

// A secret that is stored under a key: a random nonce, then the output of AES-256-GCM. Stored files and keychain items
// have this form, so it never changes.
namespace tavro::sealed_box {

inline constexpr std::size_t kNonceBytes = 12;

inline std::string seal(const Digest& key, std::string_view plain) {
    const auto nonce = random_bytes(kNonceBytes);
    return nonce + aes_gcm_seal({bytes_of(key), nonce}, plain);
}

// Absent when the box was cut, altered or sealed under another key.
inline std::optional<std::string> open(const Digest& key, std::string_view box) {
    if (box.size() <= kNonceBytes) return std::nullopt;
    return aes_gcm_open({bytes_of(key), box.substr(0, kNonceBytes)}, box.substr(kNonceBytes));
}

}  // namespace tavro::sealed_box
