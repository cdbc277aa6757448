#pragma once

#include <chrono>
#include <mutex>

#include "base/files.h"

namespace tavro {

// Tells whoever started this server how the start gets on, through a pipe that they gave it. A line names the work that
// goes on, in words for the person; an empty line says that the server listens. Any process can listen on a port, and
// this pipe is from them alone.
class StartReport {
  public:
    // -1 for nobody.
    explicit StartReport(int descriptor) : pipe_(descriptor) {}

    // Work calls it as often as it gets on. One call a second writes, and none once the server listens.
    void at_work(const char* work);
    void listening();

  private:
    void write_line(const char* line);

    std::mutex mutex_;
    Descriptor pipe_;
    std::chrono::steady_clock::time_point last_ = std::chrono::steady_clock::now();
};

}  // namespace tavro
