#pragma once

#include <map>
#include <mutex>
#include <string>

#include "base/blocking_pool.h"
#include "base/cancel.h"
#include "connections/connection_snapshot.h"
#include "connections/token_cache.h"
#include "store/store.h"

namespace tavro {

// Replaces the refresh tokens of connections in their workspaces. Many providers accept only the newest one, so one
// that cannot be stored, as on a full disk, is kept here, used, and stored as soon as that works.
class RefreshTokens {
  public:
    ~RefreshTokens();

    // The newest one that took the place of the stored one, or the stored one itself.
    std::string newest(const ConnectionKey& key, const std::string& stored);

    // `given` takes the place of `stored`. Refuses a connection whose sign-in has changed meanwhile.
    void replace(Store& store, const ConnectionSnapshot& connection, const std::string& stored,
                 const std::string& given);

  private:
    struct Replacement {
        std::string stored, given;
    };
    void store_later(Store& store, const ConnectionSnapshot& connection);
    bool store_waiting(Store& store, const ConnectionSnapshot& connection);

    std::mutex mutex_;
    std::map<ConnectionKey, Replacement> waiting_;
    CancelFlag stop_;
    BlockingPool threads_;
};

}  // namespace tavro
