#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "net/http.h"

// What another server says of a request that it refused.
namespace tavro {

// A parameter of the answer's `www-authenticate` header, such as `scope` in: Bearer scope="read write".
std::optional<std::string> challenge_parameter(const net::Response& answer, std::string_view name);

// Where a redirect only adds or drops the slash at the end of the address: the lead and the address to give instead.
// Empty for every other redirect.
std::string address_beside(const net::Response& redirect, std::string_view address, std::string_view lead);

// The server's own words from the JSON of a body; empty when it gives none.
std::string reason_in(std::string_view body);
// The same in brackets, cut, to follow what was refused: " (Required scope: write)".
std::string bracketed_reason(std::string_view reason);

// What the error code of an authorization server, such as "invalid_grant", means for the sign-in that it refused.
enum class GrantRefusal {
    passing,         // another try may succeed
    sign_in_over,    // only the person can sign in again
    unknown_client,  // likewise, after this server has registered anew
};
GrantRefusal grant_refusal(std::string_view code);

}  // namespace tavro
