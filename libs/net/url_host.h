#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tavro::net {

// The host of an address in the form that Url::host() describes. Absent where a browser would refuse it.
std::optional<std::string> normalised_host(std::string_view written);

// A name may end in a dot, and then names the same host.
inline std::string_view without_last_dot(std::string_view host) {
    return host.substr(0, host.size() - host.ends_with('.'));
}

}  // namespace tavro::net
