#pragma once

#include <optional>
#include <string>
#include <string_view>

// A protected master key: the keychain holds it wrapped under a random share, and the person's account holds the share.
// Neither opens the data alone.
namespace tavro::wrapped_key {

// Fails with "unreadable share".
std::string wrap(std::string_view share, std::string_view master_key);
// The master key; absent when the text does not open with this share.
std::optional<std::string> unwrap(std::string_view share, std::string_view wrapped);

}  // namespace tavro::wrapped_key
