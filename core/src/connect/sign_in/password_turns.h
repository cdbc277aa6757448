#pragma once

#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <stop_token>
#include <utility>

#include "base/crypto.h"
#include "connections/token_cache.h"

namespace tavro {

// Providers lock an account after a few refused passwords. So while nobody knows whether a connection's password is
// good, one request at a time carries it. The passwords of all connections take their turns here.
class PasswordTurns {
  public:
    // A connection and the digest of what its sign-in depends on (`sign_in_basis`).
    using Password = std::pair<ConnectionKey, Digest>;

  private:
    struct Entry {
        bool taken = false;
        std::optional<std::chrono::steady_clock::time_point> accepted = {};  // when a provider last accepted it
    };

  public:
    // One request's turn, which ends with it.
    class Turn {
      public:
        // Waits while another request has the turn, and fails with "cancelled". Once that one was accepted, all who
        // waited go on together. They also do after a second when the password was accepted in the last minutes.
        Turn(PasswordTurns& turns, const Password& password, const std::stop_token& cancel);
        ~Turn();
        Turn(const Turn&) = delete;
        Turn& operator=(const Turn&) = delete;

        // Whether the password was accepted while this one waited.
        bool was_accepted() const { return accepted_; }
        // Whether no other request carries the password now.
        bool is_alone() const { return alone_; }
        void accept();
        void refuse();

      private:
        PasswordTurns& turns_;
        Entry* entry_ = nullptr;
        bool accepted_ = false, alone_ = false;
    };

  private:
    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::map<Password, Entry> entries_;  // none is erased, because turns refer to them
};

}  // namespace tavro
