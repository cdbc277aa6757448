#pragma once

#include <string>
#include <string_view>

namespace tavro::net {

// An address or a path in the form to which "/more" can be appended, and in which two spellings compare equal.
inline std::string without_trailing_slashes(std::string_view address) {
    while (address.ends_with('/')) address.remove_suffix(1);
    return std::string(address);
}

}  // namespace tavro::net
