#pragma once

#include <cstdint>

namespace tavro::net {

// A port of 127.0.0.1 on which a Server, also that of another process, can begin to listen: the preferred one when it
// is free. For the next minute Linux gives it to nobody who asks for any free port. Fails with "no free port" and the
// system's reason.
std::uint16_t unused_port(std::uint16_t preferred = 0);

}  // namespace tavro::net
