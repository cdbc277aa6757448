#pragma once

#include <cstdint>
#include <random>
#include <string>
#include <vector>

#include "workspace_pair.h"

namespace tavro::test {

// What the owner changes meanwhile, what agents and people really send, each once, and a call of every tool and every
// route of a person that the program has, in a random order and with random words. The same seed gives the same calls
// on every machine.
std::vector<Call> draw_calls(std::uint64_t seed);

}  // namespace tavro::test
