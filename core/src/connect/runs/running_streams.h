#pragma once

#include <mutex>
#include <set>
#include <string>
#include <utility>

#include "connectors/stream_progress.h"

namespace tavro {

// Allows one run at a time of a stream on a connection, in each workspace.
class RunningStreams {
    using Entry = std::pair<std::string, std::string>;  // the workspace and the name of the run

  public:
    // A run's place in the list, for as long as this lives.
    class Place {
      public:
        // Refuses when it is taken.
        Place(RunningStreams& streams, const std::string& workspace, const StreamKey& key);
        ~Place();
        Place(const Place&) = delete;
        Place& operator=(const Place&) = delete;

      private:
        RunningStreams& streams_;
        const Entry entry_;
    };

  private:
    std::mutex mutex_;
    std::set<Entry> running_;
};

}  // namespace tavro
