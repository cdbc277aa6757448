#pragma once

#include <string>
#include <vector>

#include "base/error.h"
#include "base/json.h"
#include "net/answers.h"
#include "net/url.h"
#include "stand_in/stand_in.h"

// What a route's handler receives, and how it answers.
namespace tavro::stand_in {

// Thrown by a handler: answered with that status and {"error": text}, or with the status alone where there is no text.
struct Refusal : Error {
    Refusal(int status, const std::string& text) : Error(text), status(status) {}
    int status;
};

struct Call {
    StandIn& service;
    const net::Request& request;
    std::vector<std::string> path;  // the texts of the {..} segments, in order and as they were sent
    std::string account = {};       // of the bearer token, on the routes that need one

    // Each is empty when the request has no such thing.
    std::string query(std::string_view name) const;
    std::string field(std::string_view name) const;  // of a form in the body
    std::string bearer_token() const;

    // The address under which the caller reached this program.
    std::string own_address() const;

    // Refuses a body that is no JSON object.
    Json json() const;
};

using net::json_answer;

// Refuses all but an http address on this machine, so that no code is handed to another one.
net::Url loopback_address(std::string_view text);
// Sends the browser to the query's `redirect_uri`, with this field and the query's `state`.
net::Response redirect_back(const Call& call, std::string name, std::string value);
// The same with a new code.
net::Response redirect_with_code(const Call& call, OneTime<StandIn::Code>& codes, StandIn::Code granted);
// What the code of the request's form was issued for. A wrong verifier uses the code up too.
std::optional<Json> redeem_code(const Call& call, OneTime<StandIn::Code>& codes);

}  // namespace tavro::stand_in
