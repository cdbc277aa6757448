#pragma once

#include <sys/socket.h>

#include <cstdint>
#include <string_view>
#include <vector>

#include "base/cancel.h"
#include "net/http.h"

// What HTTP requests and WebSocket calls both do before they connect. Every failure is a ClientError.
namespace tavro::net {

// Refuses a header that would break out of its line.
void check_sendable(const Headers& headers);

// The addresses of a host (an IPv6 address with or without its brackets), at least one. Unlike the system's resolver it
// returns at the deadline and when the flag is raised.
std::vector<sockaddr_storage> look_up(std::string_view host, std::uint16_t port, const std::stop_token& cancel,
                                      Deadline deadline);

}  // namespace tavro::net
