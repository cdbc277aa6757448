#include "link/token_answer.h"

#include <algorithm>

namespace tavro {

namespace {

constexpr double kUsualLifetime = 3600, kLongestLifetime = 365 * 24 * 3600;

}  // namespace

Deadline TokenAnswer::usable_until(std::chrono::seconds margin) const {
    return deadline_after(lifetime - std::min<std::chrono::duration<double>>(lifetime / 5, margin));
}

TokenAnswer read_token_answer(JsonView answer) {
    const double lifetime =
        std::clamp(answer.maybe_number("expires_in").value_or(kUsualLifetime), 0., kLongestLifetime);
    return {.access_token = answer.text("access_token"),
            .refresh_token = answer.text("refresh_token"),
            .lifetime = std::chrono::duration<double>(lifetime)};
}

}  // namespace tavro
