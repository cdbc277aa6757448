#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/crypto.h"
#include "state/failed_tokens.h"
#include "store/registry.h"
#include "telemetry/telemetry.h"

namespace tavro {

// Everything that the requests and the loops of one server share. Built once at start-up; its parts carry their own
// locks. Of the tokens only the digests are kept.
struct ServerState {
    WorkspaceRegistry registry;
    Digest service_digest;
    Digest admin_digest;
    std::optional<Digest> provision_digest;  // absent: provisioning is off
    std::vector<std::string> default_rights;
    std::string public_base_url;
    bool local = false;

    FailedTokens failed_tokens{};
    Telemetry telemetry{};
};

}  // namespace tavro
