#pragma once

#include <string_view>

namespace tavro::net {

// Whether the text can be a method or the name of a header.
inline bool is_token(std::string_view text) {
    return !text.empty() && text.find_first_not_of(
                                "!#$%&'*+-.^_`|~0123456789abcdefghijklmnopqrstuvwxyz"
                                "ABCDEFGHIJKLMNOPQRSTUVWXYZ") == text.npos;
}

}  // namespace tavro::net
