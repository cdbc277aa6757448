#pragma once

#include <chrono>
#include <string>

#include "base/cancel.h"
#include "base/json_view.h"

namespace tavro {

// What a token endpoint grants. A token that its answer lacks is empty.
struct TokenAnswer {
    std::string access_token;
    std::string refresh_token;
    std::chrono::duration<double> lifetime;  // of the access token: an hour unless the answer says, at most a year

    // When to replace the access token: this much before its end, so that it does not end on its way to the provider.
    // The margin takes at most a fifth of the lifetime, or a short-lived token would be replaced at every call.
    Deadline usable_until(std::chrono::seconds margin) const;
};
TokenAnswer read_token_answer(JsonView answer);

}  // namespace tavro
