#include "runs/running_streams.h"

#include <fmt/format.h>

#include "base/error.h"

namespace tavro {

RunningStreams::Place::Place(RunningStreams& streams, const std::string& workspace, const StreamKey& key)
    : streams_(streams), entry_(workspace, fmt::format("{}.{}@{}", key.connector, key.stream, key.connection)) {
    std::lock_guard lock(streams_.mutex_);
    if (!streams_.running_.insert(entry_).second) {
        throw Error(
            fmt::format("{} is already running: wait for it (`job_status`) or stop it (`job_cancel`)", entry_.second));
    }
}

RunningStreams::Place::~Place() {
    std::lock_guard lock(streams_.mutex_);
    streams_.running_.erase(entry_);
}

}  // namespace tavro
