#pragma once

#include <chrono>

#include "store/store.h"

namespace tavro {

// Gives the disk back what deleted rows have left free, when that is more than a third of the workspace's file. It does
// nothing unless there is room for two more copies. Gives way to whoever wants to write meanwhile, and then gives
// false.
bool compact_store(Store& store);

// Writes the workspace's file anew, so that it holds nothing more of what was deleted. Fails without that room.
void rewrite_store(Store& store);

// Does so when nobody has written for ten minutes. Failures are logged.
void compact_when_quiet(Store& store, std::chrono::steady_clock::time_point now = std::chrono::steady_clock::now());

}  // namespace tavro
