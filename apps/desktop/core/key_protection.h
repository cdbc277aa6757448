#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <variant>

#include "core/key_vault.h"

namespace tavro::desktop {

struct ProtectionStatus {
    std::uint64_t retry_in = 0;  // seconds until recovery keys are accepted again
    Availability availability = Availability::available;
    bool is_protected = false;
    bool locked = false;
    bool recovery_primary = false;
    bool has_recovery = false;
};

enum class TouchFailure { Cancelled, Unreachable, Fallback };

// Decides where the master key lives and whether this run of the application may use it. Failures are Errors with the
// sentence for the person.
//
// One enable, disable or unlock runs at a time and a second waits, because two of them could each delete the copy of
// the key that the other relies on. It never waits for a person: whoever asks for something new has left the sign-in
// that the earlier one waits for, which then ends as not finished. `status`, `must_stay_locked` and `lock_now` wait for
// none of them. An operation whose token was raised leaves the key locked.
//
// At every moment one copy of the key is within reach: while it moves between the plain item and the vault, both hold
// it, and one is deleted only after the other was read. A key that lies in the plain item is not protected, whatever
// the vault holds: a person may have put their copy back, or the application's end may have cut a move short. So
// `unlock_with_copy` ends the protection of such a key.
class KeyProtection {
  public:
    struct Parts {
        std::unique_ptr<KeyVault> vault;
        std::unique_ptr<KeyStore> plain_store;  // holds the master key itself, where the server finds it
        std::unique_ptr<KeyOpener> opener;
        std::filesystem::path folder;  // holds key.recovery
        std::string workspace;
        std::function<std::uint64_t()> clock;  // seconds that pass evenly
    };

    explicit KeyProtection(Parts parts) : parts_(std::move(parts)) {}

    // The vault is slow to answer, so this tells what it said at the end of the last operation.
    ProtectionStatus status();
    // Waits for the operation that is under way.
    ProtectionStatus settled_status();
    bool must_stay_locked() { return status().locked; }
    void lock_now();

    // Gives the empty text when protection is on. Gives a recovery key when the vault uses one: the plain item then
    // stays until `confirm_saved`, and `abort_enable` undoes everything.
    std::string enable(const std::stop_token& cancel);
    void confirm_saved();
    void abort_enable();
    void disable(const std::stop_token& cancel);

    // Opens the workspace with the key of the plain item, and turns protection off. False when that item holds none
    // that opens it.
    bool unlock_with_copy(const std::stop_token& cancel);
    // Gives the master key.
    std::variant<std::string, TouchFailure> unlock_touch(const std::stop_token& cancel);
    // Opens the workspace. Gives a new recovery key when the typed one was replaced and no longer works.
    std::optional<std::string> unlock_recovery(std::string_view typed, const std::stop_token& cancel);

  private:
    std::stop_token leave_sign_in();
    std::variant<std::string, UnlockFailure> unlock_vault(std::string_view reason, const std::stop_token& cancel,
                                                          const std::stop_token& left);
    std::optional<bool> ask_vault();
    void set_protected(bool value);
    bool remove_plain_item();
    bool move_to_plain_item(const std::string& key);
    std::string finish_enable(const std::string& key, const std::stop_token& cancel);
    std::optional<std::string> write_recovery_file(const std::string& key);
    std::optional<std::string> protect_again(const std::string& key);
    std::string read_recovery_file(std::string_view typed);
    void count_miss(std::uint64_t now);
    bool mark_unlocked(const std::stop_token& cancel);

    const Parts parts_;

    // Held for a whole operation, and guards the two members below it. It is taken before `mutex_`.
    std::mutex turn_;
    bool enable_pending_ = false;
    std::uint32_t misses_ = 0;

    // Guards the members below, and is held only to read or change them.
    std::mutex mutex_;
    std::uint64_t locked_until_ = 0;
    std::optional<bool> protected_;  // absent until the vault has answered
    bool unlocked_ = false;
    bool touch_failed_ = false;
    std::stop_source newer_operation_;
};

// The code's name, as the window knows it.
std::string_view availability_name(Availability availability);
// Why there is no protection; absent for `available`.
std::optional<std::string> availability_reason(Availability availability);

}  // namespace tavro::desktop
