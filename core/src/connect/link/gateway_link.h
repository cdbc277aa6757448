#pragma once

#include <atomic>
#include <filesystem>
#include <memory>
#include <mutex>

#include "base/blocking_pool.h"
#include "link/relay.h"
#include "link/vendor_account.h"

namespace tavro {

// A local server's link to the vendor: the account, the sign-in under way, and the relay that runs while somebody is
// signed in. Safe to share between threads.
class GatewayLink {
  public:
    struct Settings {
        std::filesystem::path data_dir;
        std::string master_key;
        std::string service_token;
        std::string address;  // of the account service
        std::string relay;
        OpenCommand open = {};
    };

    // Starts no thread.
    GatewayLink(const Settings& settings, net::HttpClient& http, std::stop_token stop);
    ~GatewayLink() { stop_.raise(); }

    // To be called once the server listens. Connects the relay when somebody is signed in.
    void start(int local_port);

    VendorAccount& account() { return account_; }

    // {signed_in, email, pending, error, relay, service}, and `open_in_browser` while a sign-in waits for a person who
    // must open that address themselves. Never waits for the vendor.
    Json status() const;
    // Gives the same address, or nothing where a browser opens. The outcome shows in `status`. Ends a sign-in that is
    // pending, since nobody tells this server when its page in the browser was closed.
    std::string start_sign_in();
    // A pending sign-in goes on. Fails only when the tokens are still on the disk.
    void log_out();

  private:
    class SignIn;
    void run_sign_in(const std::shared_ptr<SignIn>& sign_in);
    void connect_relay() { relay_.connect({local_port_, service_token_}); }

    const std::string service_token_;
    std::atomic<int> local_port_ = 0;
    CancelFlag stop_;
    VendorAccount account_;
    Relay relay_;

    mutable std::mutex mutex_;
    std::shared_ptr<SignIn> pending_sign_in_;  // null while there is none
    std::string sign_in_error_;
    BlockingPool sign_ins_;
};

}  // namespace tavro
