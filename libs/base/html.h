#pragma once

#include <string>
#include <string_view>

namespace tavro {

// For text and for attribute values in double quotes.
std::string html_escape(std::string_view text);

}  // namespace tavro
