#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>

// The ways in which a provider may escape the characters of a text that it repeats.
namespace tavro {

enum class Escaping {
    json,     // \/  \"  \u00e9
    markup,   // &amp;  &#43;  &#x2F;
    percent,  // %2F  %2f
};

// The text with one level of these escapes resolved. What is no valid escape stays as it is.
std::string unescaped(std::string_view text, Escaping escaping);

// Replaces ascending offsets into `unescaped(text, escaping)` by the offsets of the same places in the text.
void to_escaped_offsets(std::string_view text, Escaping escaping, std::span<std::size_t> offsets);

}  // namespace tavro
