#pragma once

#include <memory>
#include <vector>

#include "db/memory.h"

namespace tavro::test {

// Small statements of somebody else, which are never refused, leave the given bytes of the common memory while this
// lives. It must end on its thread after whatever else counts there.
class FullMemory {
  public:
    explicit FullMemory(std::int64_t left) {
        const db::WorkFor somebody("somebody else");
        for (auto rest = db::kOutsideMemory - left; rest > 0; rest -= db::kSmallStatement) {
            statements_.push_back(std::make_unique<db::MemoryAccount>());
            statements_.back()->take(std::min(rest, db::kSmallStatement));
        }
    }
    ~FullMemory() {
        while (!statements_.empty()) statements_.pop_back();
    }

  private:
    std::vector<std::unique_ptr<db::MemoryAccount>> statements_;
};

}  // namespace tavro::test
