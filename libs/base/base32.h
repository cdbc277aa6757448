#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tavro {

// RFC 4648, in upper case and without padding. Reading is strict: it takes exactly the text that writing gives.
std::string base32(std::string_view bytes);
std::optional<std::string> unbase32(std::string_view text);

}  // namespace tavro
