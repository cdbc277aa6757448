#include "net/unused_port.h"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstring>

#include "base/error.h"
#include "base/files.h"

namespace tavro::net {

namespace {

int checked(int result) {
    if (result < 0) throw Error(fmt::format("no free port: {}", std::strerror(errno)));
    return result;
}

Descriptor new_socket() { return Descriptor(checked(::socket(AF_INET, SOCK_STREAM, 0))); }

}  // namespace

std::uint16_t unused_port(std::uint16_t preferred) {
    sockaddr_in loopback{};
    loopback.sin_family = AF_INET;
    loopback.sin_port = htons(preferred);
    loopback.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    auto* const address = reinterpret_cast<sockaddr*>(&loopback);
    socklen_t size = sizeof loopback;

    const auto listener = new_socket();
    const int on = 1;
    checked(::setsockopt(listener.number(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on));
    if (::bind(listener.number(), address, size) != 0) {
        if (preferred != 0) return unused_port();
        checked(-1);
    }
    checked(::getsockname(listener.number(), address, &size));

    // The side that closes a connection first lingers in TIME_WAIT. That keeps the system from handing the port to
    // somebody else, while a listener that names it and allows reuse still gets it.
    checked(::listen(listener.number(), 1));
    const auto caller = new_socket();
    checked(::connect(caller.number(), address, size));
    Descriptor(checked(::accept(listener.number(), nullptr, nullptr))).close();
    return ntohs(loopback.sin_port);
}

}  // namespace tavro::net
