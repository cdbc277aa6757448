#include "sign_in/password_turns.h"

#include "base/error.h"

namespace tavro {

namespace {

// A password that was accepted so lately is nearly always still good. Then nobody waits long for a slow answer.
constexpr std::chrono::seconds kProvenFor{600}, kPatience{1};

}  // namespace

PasswordTurns::Turn::Turn(PasswordTurns& turns, const Password& password, const std::stop_token& cancel)
    : turns_(turns) {
    std::unique_lock lock(turns.mutex_);
    entry_ = &turns.entries_[password];
    const auto began = std::chrono::steady_clock::now();
    const bool proven = entry_->accepted && began - *entry_->accepted < kProvenFor;
    const auto accepted_since = [&] { return entry_->accepted && *entry_->accepted >= began; };
    turns.changed_.wait_until(lock, cancel, deadline_after(proven ? kPatience : kPatience.max()),
                              [&] { return !entry_->taken || accepted_since(); });
    if (cancel.stop_requested()) throw Error("cancelled");
    accepted_ = accepted_since();
    alone_ = !accepted_ && !entry_->taken;
    if (alone_) entry_->taken = true;
}

PasswordTurns::Turn::~Turn() {
    if (!alone_) return;
    const std::lock_guard lock(turns_.mutex_);
    entry_->taken = false;
    turns_.changed_.notify_all();
}

void PasswordTurns::Turn::accept() {
    const std::lock_guard lock(turns_.mutex_);
    entry_->accepted = std::chrono::steady_clock::now();
    turns_.changed_.notify_all();
}

void PasswordTurns::Turn::refuse() {
    const std::lock_guard lock(turns_.mutex_);
    entry_->accepted.reset();
}

}  // namespace tavro
