#pragma once

#include <cstdint>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "workspace_pair.h"

namespace tavro::test {

// What agents and people really send, each once, in a random order and with random words. The same seed gives the same
// calls on every machine.
std::vector<Call> draw_calls(std::uint64_t seed);

// The tools and routes that these calls reach.
std::set<std::string> drawn_targets();

}  // namespace tavro::test
