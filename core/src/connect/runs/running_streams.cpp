#include "runs/running_streams.h"

#include <fmt/format.h>

namespace tavro {

namespace {

std::string run_name(const StreamKey& key) {
    return fmt::format("{}.{}@{}", key.connector, key.stream, key.connection);
}

}  // namespace

StreamIsBusy::StreamIsBusy(const std::string& run, bool by_schedule)
    : Error(fmt::format("{} is already running: wait for it (`job_status`) or stop it (`job_cancel`)", run)),
      by_schedule(by_schedule) {}

RunningStreams::Place::Place(RunningStreams& streams, const std::string& workspace, const StreamKey& key,
                             bool scheduled)
    : streams_(streams), entry_(workspace, run_name(key)) {
    std::lock_guard lock(streams_.mutex_);
    const auto [running, is_free] = streams_.running_.try_emplace(entry_, scheduled);
    if (!is_free) throw StreamIsBusy(entry_.second, running->second);
}

RunningStreams::Place::~Place() {
    std::lock_guard lock(streams_.mutex_);
    streams_.running_.erase(entry_);
    streams_.ended_.notify_all();
}

bool RunningStreams::wait_until_free(const std::string& workspace, const StreamKey& key,
                                     const std::stop_token& cancel) {
    std::unique_lock lock(mutex_);
    return ended_.wait(lock, cancel, [&] { return !running_.contains({workspace, run_name(key)}); });
}

}  // namespace tavro
