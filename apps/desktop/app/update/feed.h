#pragma once

#include <optional>
#include <stop_token>
#include <string>

#include "app/config.h"

namespace tavro::desktop {

// The feed answers {"version": "1.2.3", "url": <archive>}; the archive's signature lies at its address plus ".minisig".
//
// Asks the feed, and where it offers a higher version than the running one, puts that in place of the program's
// installation and gives its number. Nothing is unpacked unless the key signed the archive as that very version, so
// an older archive cannot be passed off as a new one. A failure leaves the installation as it was.
std::optional<std::string> install_update(const Config& config, const std::stop_token& cancel);

}  // namespace tavro::desktop
