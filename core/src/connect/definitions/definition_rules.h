#pragma once

#include <cstdint>

#include "net/public_address.h"

namespace tavro {

// Whether definitions may name addresses of this machine and of private networks.
struct AddressRule {
    net::LocalAddresses local = net::LocalAddresses::refused;
    bool can_be_changed = true;  // by whoever starts the server, unless the desktop application does

    operator net::LocalAddresses() const { return local; }
};

// What one server's settings say of the connectors that are defined on it.
struct DefinitionRules {
    AddressRule addresses = {};
    std::int64_t least_schedule_minutes = 5;
};

}  // namespace tavro
