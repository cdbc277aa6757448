#pragma once

#include <chrono>
#include <string>

#include "base/json_view.h"

namespace tavro {

// What a token endpoint grants. A token that its answer lacks is empty.
struct TokenAnswer {
    std::string access_token;
    std::string refresh_token;
    std::chrono::duration<double> lifetime;  // of the access token: an hour unless the answer says, at most a year
};
TokenAnswer read_token_answer(JsonView answer);

}  // namespace tavro
