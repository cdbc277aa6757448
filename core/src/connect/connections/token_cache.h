#pragma once

#include <compare>
#include <condition_variable>
#include <exception>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/blocking_pool.h"
#include "base/cancel.h"
#include "base/crypto.h"
#include "base/time.h"

namespace tavro {

// Names one connection in everything that a server keeps in memory for it.
struct ConnectionKey {
    std::string workspace;
    std::string connector;
    std::string connection;

    auto operator<=>(const ConnectionKey&) const = default;
};

struct AccessToken {
    std::string value;
    Deadline usable_until;           // from then on the cache asks for a new one
    std::string refresh_token = {};  // the one that came with it, which calls must mask too
    bool end_known = true;           // whether the provider told until when it is good
};

// One way to get an access token for a connection.
struct SignIn {
    ConnectionKey key;
    // A digest of the addresses and secrets that the token is made from. A token serves only callers with the same
    // digest, so a call that began under an older definition never sends a newer token to its older address.
    Digest basis;
    // Runs on a thread of the cache and may outlive the caller, so it must own what it uses.
    std::function<AccessToken(std::stop_token)> request;
};

// The access tokens of all connections, which live in memory only. One sign-in request runs at a time for a connection.
// A caller who is cancelled stops waiting with the Error "cancelled", but the request goes on: the provider may already
// have replaced the refresh token, and the new one must be stored.
class TokenCache {
  public:
    explicit TokenCache(std::function<Clock::time_point()> clock = Clock::now) : clock_(std::move(clock)) {}
    // Gives running requests 2 seconds before it cuts them.
    ~TokenCache();

    // The cached token, unless it is used up or is the one that a provider just `refused`. Else the result, or the
    // failure, of the request that is under way, or of a new one.
    AccessToken token(const SignIn& sign_in, std::optional<std::string_view> refused, const std::stop_token& cancel);

    // Makes the request whatever is cached, after the one that is under way.
    AccessToken renew(const SignIn& sign_in, const std::stop_token& cancel);

    // Does what ends the connection's sign-in, in the same turn as its requests, and leaves no token in the cache. The
    // function runs as a request does: on a thread of the cache, and maybe longer than its caller waits.
    void end_sign_in(const ConnectionKey& key, std::function<void(std::stop_token)> end, const std::stop_token& cancel);

    // What is cached, also when it is used up.
    std::optional<AccessToken> cached(const ConnectionKey& key);
    bool has_good_token(const ConnectionKey& key);

    // Drops the tokens of one connection, or of all of a connector. Requests under way cache nothing.
    void forget(const ConnectionKey& key);
    void forget_connector(std::string_view workspace, std::string_view connector);
    // Drops a token of which nobody knows whether it is still good.
    void forget_unsure(const ConnectionKey& key);
    // Drops the token that a provider refused. A newer one, and a request under way, are left alone.
    void forget_refused(const ConnectionKey& key, std::string_view refused);

  private:
    struct Request {
        std::optional<Digest> basis;  // absent, like the token, when it ends a sign-in
        bool discarded = false;
        bool ended = false;
        std::optional<AccessToken> token = {};
        std::exception_ptr failure = nullptr;
    };
    struct Entry {
        std::optional<AccessToken> token;
        std::chrono::nanoseconds lead{};  // of the clock over the steady one, when the token came
        std::optional<Digest> basis;
        std::shared_ptr<Request> running;

        void forget();
    };
    using Lock = std::unique_lock<std::mutex>;
    using Work = std::function<std::optional<AccessToken>(std::stop_token)>;

    std::chrono::nanoseconds lead_of_clock() const;
    bool has_good_token(const Entry& entry) const;
    std::shared_ptr<Request> start(const ConnectionKey& key, std::optional<Digest> basis, Work work,
                                   const std::stop_token& cancel);
    void run(const ConnectionKey& key, const Work& work, Request& request);
    void await_end(Lock& lock, std::shared_ptr<Request> request, const std::stop_token& cancel);
    void await_turn(Lock& lock, const ConnectionKey& key, const std::stop_token& cancel);
    std::optional<AccessToken> result_of(Lock& lock, std::shared_ptr<Request> request, const std::stop_token& cancel);

    const std::function<Clock::time_point()> clock_;
    std::mutex mutex_;
    std::condition_variable_any ended_;
    std::map<ConnectionKey, Entry> entries_;
    CancelFlag cut_;
    BlockingPool threads_;
};

}  // namespace tavro
