#include "base/base32.h"

namespace tavro {

namespace {

constexpr std::string_view kAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";

}  // namespace

std::string base32(std::string_view bytes) {
    std::string text;
    unsigned bits = 0, count = 0;
    for (const unsigned char byte : bytes) {
        bits = bits << 8 | byte;
        for (count += 8; count >= 5; count -= 5) text += kAlphabet[bits >> (count - 5) & 31];
    }
    if (count > 0) text += kAlphabet[bits << (5 - count) & 31];
    return text;
}

std::optional<std::string> unbase32(std::string_view text) {
    std::string bytes;
    unsigned bits = 0, count = 0;
    for (const char symbol : text) {
        const auto value = kAlphabet.find(symbol);
        if (value == std::string_view::npos) return std::nullopt;
        bits = bits << 5 | static_cast<unsigned>(value);
        for (count += 5; count >= 8; count -= 8) bytes += static_cast<char>(bits >> (count - 8));
    }
    // Writing it again shows a symbol too many, and leftover bits that are not zero.
    if (base32(bytes) != text) return std::nullopt;
    return bytes;
}

}  // namespace tavro
