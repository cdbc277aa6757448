#pragma once

#include <memory>
#include <optional>
#include <stop_token>
#include <string>

#include "app/config.h"
#include "app/update/installation.h"

namespace tavro::desktop {

// A new version that only needs to take the old one's place.
struct Update {
    std::string version;
    std::unique_ptr<InstallationSwap> installation;
};

// The feed answers {"version": "1.2.3", "url": <archive>}; the archive's signature lies at its address plus ".minisig".
//
// Asks the feed, and where it offers a higher version than the running one, unpacks that beside the program's
// installation. Nothing is unpacked unless the key signed the archive as that very version, so an older archive cannot
// be passed off as a new one.
std::optional<Update> fetch_update(const Config& config, const std::stop_token& cancel);

}  // namespace tavro::desktop
