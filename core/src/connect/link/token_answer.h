#pragma once

#include <chrono>
#include <cstddef>
#include <string>

#include "base/cancel.h"
#include "base/error.h"
#include "base/json_view.h"

namespace tavro {

// Of a token, or of whatever else signs each request in. No server takes a header of that length, and each answer is
// searched for it.
inline constexpr std::size_t kLongestToken = 100'000;

class TokenTooLong : public Error {
  public:
    using Error::Error;
};

// What a token endpoint grants. A text that its answer lacks is empty.
struct TokenAnswer {
    std::string access_token;
    std::string refresh_token;
    std::chrono::duration<double> lifetime;  // of the access token; an hour when nothing tells it
    bool end_known;                          // whether the answer or the token itself told an end
    std::string account;                     // who has signed in, by the name that an OpenID provider tells
    std::string subject;                     // their ID there, which outlives a change of that name
    std::string nonce;                       // of the request that an OpenID provider answers

    // When to replace the access token, so that it does not end on its way to the provider: a tenth of its lifetime
    // before its end, and a minute at most. Whatever the answer says, a new token serves for a second, since each
    // renewal may end the token that others have just been given.
    Deadline usable_until() const;
};
// Both refuse a token that is too long.
TokenAnswer read_token_answer(JsonView answer);
// For an answer that has the access token in another place.
TokenAnswer read_token_answer(JsonView answer, std::string access_token);

}  // namespace tavro
