#pragma once

#include <cstdint>

#include "net/public_address.h"

namespace tavro {

// What one server's settings say of the connectors that are defined on it.
struct DefinitionRules {
    net::LocalAddresses local_addresses = net::LocalAddresses::refused;
    std::int64_t least_schedule_minutes = 5;
};

}  // namespace tavro
