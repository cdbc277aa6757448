#include "core/unlock.h"

#include <fmt/format.h>

#include "core/attempt.h"
#include "core/recovery.h"

namespace tavro::desktop {

namespace {

constexpr std::uint32_t kMissesBeforeWait = 3;
constexpr std::uint64_t kWaitSeconds = 30;
constexpr const char* kWrongRecoveryKey = "That recovery key does not open this workspace.";

struct AvailabilityText {
    const char* name;
    const char* reason;
};
// In the order of Availability.
constexpr AvailabilityText kAvailabilityTexts[] = {
    {"available", nullptr},
    {"no_biometrics", "This Mac has no Touch ID."},
    {"needs_signed_build", "Touch ID protection needs a signed build."},
    {"needs_sign_in", "Sign in to Tavro first: your Google account is the second half of the key."},
    {"unsupported", "Protection works on a Mac."},
};

Error step_failed(std::string_view step) {
    return Error(fmt::format("Could not turn protection on ({}). Nothing changed.", step));
}

void protect_and_verify(KeyVault& vault, const std::string& key) {
    try {
        vault.protect(key);
    } catch (const Error& error) {
        if (*error.what() == '\0') throw step_failed("the protected item was not created");
        throw Error(fmt::format("Could not turn protection on. {} Nothing changed.", error.what()));
    }
    if (!vault.verify(key)) throw step_failed("the protected item did not read back");
}

}  // namespace

std::string_view availability_name(Availability availability) {
    return kAvailabilityTexts[static_cast<int>(availability)].name;
}

std::optional<std::string> availability_reason(Availability availability) {
    const char* reason = kAvailabilityTexts[static_cast<int>(availability)].reason;
    return reason ? std::optional<std::string>(reason) : std::nullopt;
}

ProtectionStatus Controller::status() {
    // The vault is slow to answer. A protection that is turned on or off meanwhile must not read as a locked one, so
    // the flag counts as it was before the question and as it is after it.
    std::unique_lock lock(mutex_);
    const bool was_unlocked = unlocked_;
    lock.unlock();
    ProtectionStatus status{.availability = parts_.vault->availability(),
                            .is_protected = parts_.vault->exists(),
                            .has_recovery = parts_.vault->has_recovery()};
    const auto now = parts_.clock();
    lock.lock();
    status.retry_in = locked_until_ > now ? locked_until_ - now : 0;
    status.locked = status.is_protected && !was_unlocked && !unlocked_;
    status.recovery_primary = status.availability == Availability::no_biometrics || touch_failed_;
    return status;
}

void Controller::lock_now() {
    const std::lock_guard lock(mutex_);
    unlocked_ = touch_failed_ = false;
}

// Whoever locks raises the token before calling `lock_now`, so asking it under the lock loses no lock.
bool Controller::mark_unlocked(const std::stop_token& cancel) {
    const std::lock_guard lock(mutex_);
    if (cancel.stop_requested()) return false;
    unlocked_ = true;
    touch_failed_ = false;
    return true;
}

std::string Controller::enable(const std::stop_token& cancel) {
    const std::lock_guard turn(turn_);
    if (const auto reason = availability_reason(parts_.vault->availability())) throw Error(*reason);
    // A protected key is never replaced: a plain item beside it may hold the key of other data.
    const auto key = parts_.vault->exists() ? std::nullopt : parts_.plain_store->get();
    if (!key) throw Error("There is no key to protect yet.");
    // Without this the window would show its lock screen from the moment when the protected item is written.
    mark_unlocked(cancel);
    try {
        protect_and_verify(*parts_.vault, *key);
        return finish_enable(*key, cancel);
    } catch (const Error&) {
        roll_back(*key);
        throw;
    }
}

std::string Controller::finish_enable(const std::string& key, const std::stop_token& cancel) {
    if (!parts_.opener->open(key, cancel)) {
        // The rollback comes after this, because the vault may need the server for it.
        parts_.opener->open_unprotected(cancel);
        throw step_failed("the space did not open with the read-back key");
    }
    if (!parts_.vault->has_recovery()) {
        if (!succeeds([&] { parts_.plain_store->remove(); })) throw step_failed("the old item was not deleted");
        return "";
    }
    const auto recovery_key = write_recovery_file(key);
    if (!recovery_key) {
        recovery::remove(parts_.folder);
        throw step_failed("key.recovery was not written");
    }
    enable_pending_ = true;
    return *recovery_key;
}

// The protected key may be the last copy, so it goes only when the plain item was read back.
void Controller::roll_back(const std::string& key) {
    if (parts_.plain_store->get() == key || restore_plain_item(key)) succeeds([&] { parts_.vault->remove(); });
}

bool Controller::restore_plain_item(const std::string& key) {
    return succeeds([&] { parts_.plain_store->put(key); });
}

std::optional<std::string> Controller::write_recovery_file(const std::string& key) {
    const auto recovery_key = recovery::RecoveryKey::draw();
    if (!succeeds([&] { recovery::write(parts_.folder, key, recovery_key, parts_.workspace); })) return std::nullopt;
    return recovery::format(recovery_key);
}

void Controller::confirm_saved() {
    const std::lock_guard turn(turn_);
    if (!enable_pending_) throw Error("nothing to confirm");
    parts_.plain_store->remove();
    enable_pending_ = false;
}

void Controller::abort_enable() {
    const std::lock_guard turn(turn_);
    // Without the plain item, the vault and the recovery file hold the last copies of the key.
    if (!enable_pending_ || !parts_.plain_store->get()) return;
    succeeds([&] { parts_.vault->remove(); });
    recovery::remove(parts_.folder);
    enable_pending_ = false;
}

void Controller::disable(const std::stop_token& cancel) {
    const Error refusal("Could not turn protection off. Nothing changed.");
    const std::lock_guard turn(turn_);
    const auto unlocked = parts_.vault->unlock("Turn off Touch ID protection", cancel);
    const auto* key = std::get_if<std::string>(&unlocked);
    if (!key) throw refusal;
    if (!restore_plain_item(*key) || !succeeds([&] { parts_.vault->remove(); })) {
        // A key that stays protected must not also lie in the clear.
        if (!enable_pending_ && parts_.vault->exists()) succeeds([&] { parts_.plain_store->remove(); });
        throw refusal;
    }
    recovery::remove(parts_.folder);
    enable_pending_ = false;
    lock_now();
}

std::variant<std::string, TouchFailure> Controller::unlock_touch(const std::stop_token& cancel) {
    const std::lock_guard turn(turn_);
    if (!parts_.vault->exists()) return TouchFailure::Fallback;
    auto unlocked = parts_.vault->unlock("Unlock your Tavro data", cancel);
    if (auto* key = std::get_if<std::string>(&unlocked)) {
        if (mark_unlocked(cancel)) return std::move(*key);
        return TouchFailure::Cancelled;
    }
    if (std::get<UnlockFailure>(unlocked) == UnlockFailure::NotFinished) return TouchFailure::Cancelled;
    const std::lock_guard lock(mutex_);
    touch_failed_ = true;
    return TouchFailure::Fallback;
}

std::optional<std::string> Controller::unlock_recovery(std::string_view typed, const std::stop_token& cancel) {
    const std::lock_guard turn(turn_);
    const auto key = read_recovery_file(typed);
    if (!parts_.opener->open(key, cancel) || !mark_unlocked(cancel)) throw Error(kWrongRecoveryKey);
    misses_ = 0;
    return protect_again(key);
}

std::string Controller::read_recovery_file(std::string_view typed) {
    const auto now = parts_.clock();
    if (const std::lock_guard lock(mutex_); locked_until_ > now)
        throw Error(fmt::format("Too many tries. Wait {} seconds.", locked_until_ - now));
    const auto recovery_key = recovery::parse(typed);
    if (!recovery_key) {
        count_miss(now);
        throw Error("That is not a recovery key.");
    }
    auto read = recovery::read(parts_.folder, *recovery_key, parts_.workspace);
    if (auto* key = std::get_if<std::string>(&read)) return std::move(*key);
    if (std::get<recovery::ReadFailure>(read) == recovery::ReadFailure::Missing)
        throw Error("The recovery file is missing from the data folder.");
    count_miss(now);
    throw Error(kWrongRecoveryKey);
}

void Controller::count_miss(std::uint64_t now) {
    if (++misses_ < kMissesBeforeWait) return;
    misses_ = 0;
    const std::lock_guard lock(mutex_);
    locked_until_ = now + kWaitSeconds;
}

// A recovery key is typed when the vault no longer opens, so the vault gets the key again, and the used recovery key is
// replaced. When that fails the old recovery key stays good.
std::optional<std::string> Controller::protect_again(const std::string& key) {
    if (parts_.vault->availability() != Availability::available) return std::nullopt;
    if (!succeeds([&] { parts_.vault->protect(key); })) return std::nullopt;
    return write_recovery_file(key);
}

}  // namespace tavro::desktop
