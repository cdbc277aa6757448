#pragma once

#include <chrono>
#include <map>
#include <string>

#include "store/store.h"

namespace tavro {

// Gives the disk back what deleted rows have left free, when that is more than a third of the workspace's file. It does
// nothing unless there is room for a second copy. Gives way to whoever writes meanwhile, and then gives false.
bool compact_store(Store& store);

// Compacts the workspaces of one server, each when nobody has written to it for ten minutes.
class QuietCompaction {
  public:
    using Time = std::chrono::steady_clock::time_point;

    void make_due(Store& store, Time now = std::chrono::steady_clock::now());

  private:
    std::map<std::string, Time> seen_;  // by workspace: its last write when it was looked at
};

}  // namespace tavro
