/*
 * Lets one caller at a time try a password, while those with a recently accepted one pass
 * together. A Turn waits in its constructor, its holder reports accept or refuse, and the
 * destructor frees the place.
 */
#include "connectors/password_turns.h"

#include "base/error.h"

namespace tavro {

namespace {

constexpr std::chrono::minutes kProvenFor{10};

}  // namespace

bool PasswordTurns::Entry::is_proven() const {
    return accepted && std::chrono::steady_clock::now() - *accepted < kProvenFor;
}

PasswordTurns::Turn::Turn(PasswordTurns& turns, const Password& password, const std::stop_token& cancel)
    : turns_(turns) {
    std::unique_lock lock(turns.mutex_);
    entry_ = &turns.entries_[password];
    const auto may_go = [&] { return !entry_->taken || entry_->is_proven(); };
    if (!turns.changed_.wait(lock, cancel, may_go)) throw Error("cancelled");
    // The wait also ends when another turn has proven the password. This one then takes no place
    // and frees none.
    taken_ = !entry_->is_proven();
    if (taken_) entry_->taken = true;
}

PasswordTurns::Turn::~Turn() {
    if (!taken_) return;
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
    // Wakes nobody, since losing the proof lets no waiting turn go.
    entry_->accepted.reset();
}

}  // namespace tavro
