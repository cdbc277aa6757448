#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/process.h"
#include "core/settings.h"

// What the server program finds in its environment.
namespace tavro::desktop {

// Whether tokens may be sent to this address: it is encrypted, or its host is exactly 127.0.0.1.
bool is_passable_endpoint(std::string_view address);

// For the server. Of the application's own variables it gets only the passable endpoints and the person's session.
Environment server_environment(const Settings& settings, std::uint16_t port, const std::string& token,
                               const std::string& admin_token);

// For a subcommand such as `vault-unlock`: the application's own, without the endpoints that are not passable.
Environment subcommand_environment();

}  // namespace tavro::desktop
