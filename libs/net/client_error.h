#pragma once

#include <optional>
#include <string>

#include "base/error.h"
#include "net/http.h"

namespace tavro::net {

enum class Failure {
    UnknownHost,     // the host's name does not resolve; nothing was sent
    Unreachable,     // no line of an answer came: no connection, or the peer hung up (for a WebSocket also failed TLS)
    Insecure,        // TLS failed, as with a certificate that is not trusted; nothing was sent
    TimedOut,        // one of the request's time-outs ran out
    CutOff,          // the answer began and broke off, or is not valid HTTP, or does not decompress
    TooLarge,        // the body passed its cap, or the head passed 256 KB
    AddressRefused,  // the public-address rule refused the host; nothing was sent
    Cancelled,       // the cancel flag was raised
    BadRequest,      // the address, the method or a header cannot be sent; nothing was sent
};

// Why a request got no whole answer. what() is the bare reason, for the caller to put into its own sentence. It may
// name the host, but never a path, a query or a header's value, which can hold secrets.
class ClientError : public Error {
  public:
    ClientError(Failure kind, const std::string& reason, std::optional<Response> head = std::nullopt)
        : Error(reason), kind_(kind), head_(std::move(head)) {}

    Failure kind() const { return kind_; }
    // Status and headers, when they had arrived and the failure came while the body was read.
    const std::optional<Response>& head() const { return head_; }

    // Nothing of the request has left this machine, since no connection came about.
    bool out_of_reach() const {
        return !connected_ && (kind_ == Failure::UnknownHost || kind_ == Failure::Unreachable ||
                               kind_ == Failure::Insecure || kind_ == Failure::TimedOut);
    }
    void set_connected() { connected_ = true; }

  private:
    Failure kind_;
    std::optional<Response> head_;
    bool connected_ = false;
};

}  // namespace tavro::net
