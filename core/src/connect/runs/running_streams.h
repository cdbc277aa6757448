#pragma once

#include <condition_variable>
#include <map>
#include <mutex>
#include <stop_token>
#include <string>
#include <utility>

#include "base/error.h"
#include "connections/stream_progress.h"

namespace tavro {

// A run of the stream is under way.
class StreamIsBusy : public Error {
  public:
    StreamIsBusy(const std::string& run, bool by_schedule);
    bool by_schedule;
};

// Allows one run at a time of a stream on a connection, in each workspace. Dry runs take no place.
class RunningStreams {
    using Entry = std::pair<std::string, std::string>;  // the workspace and the name of the run

  public:
    // A run's place in the list, for as long as this lives.
    class Place {
      public:
        // Throws StreamIsBusy when it is taken.
        Place(RunningStreams& streams, const std::string& workspace, const StreamKey& key, bool scheduled);
        ~Place();
        Place(const Place&) = delete;
        Place& operator=(const Place&) = delete;

      private:
        RunningStreams& streams_;
        const Entry entry_;
    };

    // False when the wait was cancelled.
    bool wait_until_free(const std::string& workspace, const StreamKey& key, const std::stop_token& cancel);

  private:
    std::mutex mutex_;
    std::condition_variable_any ended_;
    std::map<Entry, bool> running_;  // whether a schedule began the run
};

class JobRegistry;
struct Providers;

// What runs need of the server. All of it outlives the jobs.
struct RunServices {
    Providers& providers;
    RunningStreams& running;
    JobRegistry& jobs;
};

}  // namespace tavro
