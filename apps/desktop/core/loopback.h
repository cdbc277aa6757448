#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string_view>

#include "base/json.h"

// Just enough HTTP/1.0 to reach the server on 127.0.0.1: each call has a connection of its own and reads until the
// server closes it. The time-out bounds each step, not the whole call.
namespace tavro::desktop::loopback {

struct JsonRequest {
    std::uint16_t port;
    std::string_view method;
    std::string_view path;  // sent as it is, so the caller escapes it
    std::string_view token;
    const std::optional<Json>& body;
    std::chrono::milliseconds timeout;
};

struct JsonAnswer {
    std::uint16_t status;
    Json value;  // null when the body is missing or not JSON
};

// Any status is an answer. A failure is the system's reason, or a sentence for the person when the server is busy.
JsonAnswer http_json(const JsonRequest& request);

// The JSON body of a 200 answer of /health; absent on any failure.
std::optional<Json> health(std::uint16_t port, std::chrono::milliseconds timeout);

}  // namespace tavro::desktop::loopback
