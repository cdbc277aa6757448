#include "sign_in/refresh_tokens.h"

#include <spdlog/spdlog.h>

#include "base/growing_pause.h"

namespace tavro {

namespace {

constexpr std::chrono::seconds kFirstPause{1}, kLongestPause{60};

}  // namespace

RefreshTokens::~RefreshTokens() {
    stop_.raise();
    threads_.stop();
}

std::string RefreshTokens::newest(const ConnectionKey& key, const std::string& stored) {
    const std::lock_guard lock(mutex_);
    const auto found = waiting_.find(key);
    // After a new sign-in the stored one counts.
    return found != waiting_.end() && found->second.stored == stored ? found->second.given : stored;
}

void RefreshTokens::replace(Store& store, const ConnectionSnapshot& connection, const std::string& stored,
                            const std::string& given) {
    const auto key = connection_key(store, connection);
    if (given.empty() || given == newest(key, stored)) return;
    {
        const std::lock_guard lock(mutex_);
        waiting_[key] = {stored, given};
    }
    if (store_waiting(store, connection)) return;
    spdlog::error("the new sign-in of connection '{}' of '{}' cannot be stored yet, and is kept in memory",
                  connection.connection, connection.connector.name);
    threads_.post([this, &store, connection] { store_later(store, connection); });
}

void RefreshTokens::store_later(Store& store, const ConnectionSnapshot& connection) {
    GrowingPause pause(kFirstPause, kLongestPause);
    try {
        // The last try comes with the stop: whoever makes room on the disk often restarts the program then.
        bool stopped = false;
        do {
            stopped = !sleep_for(stop_.token(), pause.take());
        } while (!store_waiting(store, connection) && !stopped);
    } catch (const std::exception& error) {
        spdlog::info("a sign-in that waited to be stored is outdated: {}", error.what());
    }
}

// False when it cannot be stored now.
bool RefreshTokens::store_waiting(Store& store, const ConnectionSnapshot& connection) {
    const auto key = connection_key(store, connection);
    const std::lock_guard lock(mutex_);
    auto taken = waiting_.extract(key);
    if (!taken) return true;
    try {
        save_replaced_refresh_token(store, connection, taken.mapped().stored, taken.mapped().given);
        return true;
    } catch (const db::Error& error) {
        if (!error.may_pass()) throw;
        waiting_.insert(std::move(taken));
        return false;
    }
}

}  // namespace tavro
