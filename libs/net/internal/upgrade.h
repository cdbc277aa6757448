#pragma once

#include <functional>
#include <string_view>

#include "net/internal/loop.h"

namespace tavro::net {

// What goes on with a connection in place of an answer, until its end. `first_bytes` came after the request.
struct Upgrade {
    std::function<asio::awaitable<void>(Socket socket, std::string_view first_bytes, Loop& loop)> carry;
};

}  // namespace tavro::net
