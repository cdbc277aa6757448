#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tavro {

using Digest = std::array<std::uint8_t, 32>;

Digest sha256(std::string_view bytes);
Digest hmac_sha256(std::string_view key, std::string_view message);

// From the system's secure random source.
std::string random_bytes(std::size_t count);
std::string random_hex(std::size_t byte_count);

// Lower-case hexadecimal.
std::string hex(std::string_view bytes);
std::string hex(const Digest& digest);
// Either case; absent when the text is not pairs of hexadecimal digits.
std::optional<std::string> unhex(std::string_view text);

// Takes the same time wherever the digests differ.
bool equal_digests(const Digest& a, const Digest& b);

inline std::string_view bytes_of(const Digest& digest) {
    return {reinterpret_cast<const char*>(digest.data()), digest.size()};
}

}  // namespace tavro
