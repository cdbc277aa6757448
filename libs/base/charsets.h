#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tavro {

// Whether the name means an encoding that `text_in_charset` reads: one of the web's standard, or a code page of DOS.
// Capitals and punctuation in it do not count.
bool is_charset(std::string_view name);
// Whether the name means Windows-1252 or a part of it, such as Latin-1.
bool is_windows_1252(std::string_view name);

// Bytes in the encoding of that name, as UTF-8 without a byte order mark; such a mark tells more than the name. Without
// a name, or where the name says UTF-8, they are read as `text_of_bytes` reads them. Under a name that means nothing,
// only valid UTF-8 is taken.
std::string text_in_charset(std::string bytes, std::string_view name);
// The other way round, in the encoding of a known name. Absent where it lacks one of the text's letters.
std::optional<std::string> bytes_in_charset(std::string_view text, std::string_view name);

}  // namespace tavro
