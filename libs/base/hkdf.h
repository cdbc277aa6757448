#pragma once

#include <string>
#include <string_view>

#include "base/crypto.h"

namespace tavro {

// HKDF-SHA256 (RFC 5869) without a salt, for an output of 32 bytes.
inline Digest hkdf_sha256(std::string_view keying_material, std::string_view info) {
    const auto extracted = hmac_sha256(std::string(Digest().size(), '\0'), keying_material);
    return hmac_sha256(bytes_of(extracted), std::string(info) + '\1');
}

}  // namespace tavro
