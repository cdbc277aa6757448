#pragma once

#include <map>
#include <mutex>
#include <stop_token>
#include <string>
#include <tuple>

#include "base/cancel.h"

namespace tavro {

// The calls whose senders still wait. A client gives up by naming the number that it gave its request. Other clients of
// the same person count from the same start, so a number that two calls have cancels neither.
class RunningCalls {
  public:
    using Key = std::tuple<std::string, std::string, std::string, std::string>;  // workspace, person, client, number

    // Puts a call into the list, for as long as this lives.
    class Place {
      public:
        Place(RunningCalls& calls, Key key);
        ~Place();
        Place(const Place&) = delete;
        Place& operator=(const Place&) = delete;

        // Raised once the client has given the call up.
        std::stop_token given_up() const { return place_->second.token(); }

      private:
        RunningCalls& calls_;
        std::multimap<Key, CancelFlag>::iterator place_;
    };

    void cancel(const Key& key);

  private:
    std::mutex mutex_;
    std::multimap<Key, CancelFlag> flags_;
};

}  // namespace tavro
