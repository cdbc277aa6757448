#pragma once

#include <optional>
#include <string_view>

#include "base/shared_map.h"
#include "connections/secrets.h"
#include "connections/token_cache.h"

namespace tavro {

// The ways of a session connector's call: from this server with the shared session, from the background of the
// person's browser, from a tab of the site. "auto" tries them in this order.
enum class Lane { cloud, background, browser };

std::string_view lane_word(Lane lane);
std::optional<Lane> lane_named(std::string_view word);
// Absent for "auto".
std::optional<Lane> chosen_lane(const ConnectorSecrets& secrets);

// For each connection on "auto", the lane that answered its last call.
using LaneWinners = SharedMap<ConnectionKey, Lane>;

}  // namespace tavro
