#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tavro::net {

// The host of an address in the form that Url::host() describes. Absent where a browser would refuse it.
std::optional<std::string> normalised_host(std::string_view written);

}  // namespace tavro::net
