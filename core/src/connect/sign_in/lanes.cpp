#include "sign_in/lanes.h"

#include <algorithm>

namespace tavro {

namespace {

// In the order of Lane.
constexpr std::string_view kLaneWords[] = {"cloud", "background", "browser"};

}  // namespace

std::string_view lane_word(Lane lane) { return kLaneWords[static_cast<int>(lane)]; }

std::optional<Lane> lane_named(std::string_view word) {
    const auto found = std::ranges::find(kLaneWords, word);
    return found == std::end(kLaneWords) ? std::nullopt : std::optional(Lane(found - kLaneWords));
}

std::optional<Lane> chosen_lane(const ConnectorSecrets& secrets) {
    return lane_named(secret_value(secrets, kLaneEntry));
}

}  // namespace tavro
