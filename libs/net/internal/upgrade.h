#pragma once

#include <string>

#include "net/websocket.h"

namespace tavro::net {

// What `accept_websocket` hands to the server inside a response.
struct Upgrade {
    std::string key;  // the request's Sec-WebSocket-Key
    WebSocket::Options options;
};

}  // namespace tavro::net
