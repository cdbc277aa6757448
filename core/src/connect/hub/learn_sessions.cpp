#include "hub/learn_sessions.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/crypto.h"
#include "base/error.h"

namespace tavro {

namespace {

using std::chrono::steady_clock;

constexpr std::size_t kMostOfPerson = 10;

// In the order of LearnPhase.
constexpr std::string_view kPhaseWords[] = {"waiting_grant", "recording", "done", "cancelled"};

std::optional<LearnPhase> phase_named(std::string_view word) {
    const auto found = std::ranges::find(kPhaseWords, word);
    return found == std::end(kPhaseWords) ? std::nullopt : std::optional(LearnPhase(found - kPhaseWords));
}

[[noreturn]] void refuse_missing(const std::string& id) { throw Error(fmt::format("no learning session '{}'", id)); }

}  // namespace

std::string_view phase_word(LearnPhase phase) { return kPhaseWords[static_cast<int>(phase)]; }

std::string LearnSessions::add(const std::string& person, LearnSession session) {
    const std::lock_guard lock(mutex_);
    auto& sessions = by_person_[person];
    if (const auto open = std::ranges::find_if(sessions, &LearnSession::in_progress); open != sessions.end())
        throw Error(fmt::format(
            "a demonstration is already in progress ({} on {}): call site_learn_status or site_learn_stop first",
            open->id, open->site));
    do {
        session.id = "l" + random_hex(4);
    } while (stored(person, session.id));
    if (sessions.size() == kMostOfPerson) sessions.pop_front();
    return sessions.emplace_back(std::move(session)).id;
}

std::optional<LearnSession> LearnSessions::find(const std::string& person, const std::string& id) {
    const std::lock_guard lock(mutex_);
    const auto* session = stored(person, id);
    return session ? std::optional(*session) : std::nullopt;
}

LearnSession LearnSessions::learn_session_get(const std::string& person, const std::string& id) {
    const std::lock_guard lock(mutex_);
    return required(person, id);
}

std::size_t LearnSessions::count(const std::string& person) {
    const std::lock_guard lock(mutex_);
    const auto sessions = by_person_.find(person);
    return sessions == by_person_.end() ? 0 : sessions->second.size();
}

LearnSession LearnSessions::wait_for_news(const std::string& person, const std::string& id,
                                          const std::stop_token& cancel) {
    const auto deadline = steady_clock::now() + waits_.longest;
    std::unique_lock lock(mutex_);
    while (required(person, id).in_progress() && !cancel.stop_requested()) {
        const auto changed_at = required(person, id).changed_at;
        const bool has_news = required(person, id).recording.gestures.size() > required(person, id).seen;
        const auto until = has_news ? std::min(deadline, changed_at + waits_.settling) : deadline;
        if (steady_clock::now() >= until) break;
        changed_.wait_until(lock, cancel, until, [&] { return required(person, id).changed_at != changed_at; });
    }
    return required(person, id);
}

void LearnSessions::change(const std::string& person, const std::string& id,
                           const std::function<void(LearnSession&)>& edit) {
    if (!change_if_stored(person, id, edit)) refuse_missing(id);
}

void LearnSessions::take_message(const std::string& person, JsonView message) {
    const auto kind = message.text("t"), id = message.text("session");
    const auto before = find(person, id);
    if (!before) return;
    // A message may have 8 MB, so it is read outside the lock. Those of one person come one after the other.
    const auto batch = kind == "rec" ? learn_ingest(message, before->site) : Recording();
    const auto phase = kind == "phase" ? phase_named(message.text("phase")) : std::nullopt;
    const auto vault = kind == "vault" ? std::make_shared<Vault>(with_vault_entries(*before->vault, message)) : nullptr;
    change_if_stored(person, id, [&](LearnSession& session) {
        session.recording.append(batch);
        if (phase) session.phase = *phase;
        if (vault) session.vault = vault;
    });
}

LearnSession* LearnSessions::stored(const std::string& person, const std::string& id) {
    const auto sessions = by_person_.find(person);
    if (sessions == by_person_.end()) return nullptr;
    const auto found = std::ranges::find(sessions->second, id, &LearnSession::id);
    return found == sessions->second.end() ? nullptr : &*found;
}

LearnSession& LearnSessions::required(const std::string& person, const std::string& id) {
    if (auto* session = stored(person, id)) return *session;
    refuse_missing(id);
}

bool LearnSessions::change_if_stored(const std::string& person, const std::string& id,
                                     const std::function<void(LearnSession&)>& edit) {
    const std::lock_guard lock(mutex_);
    auto* session = stored(person, id);
    if (!session) return false;
    edit(*session);
    // Waiters know a change by this time, so two changes within one tick of the clock must not share it.
    session->changed_at = std::max(steady_clock::now(), session->changed_at + steady_clock::duration(1));
    changed_.notify_all();
    return true;
}

}  // namespace tavro
