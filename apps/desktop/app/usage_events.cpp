/*
 * Passes usage events from the callers' threads to one worker through a queue under a mutex. The
 * worker takes the whole queue at once and delivers without the lock, so `track` does not wait for
 * the server. Failed events stay in a list that only the worker touches.
 */
#include "app/usage_events.h"

#include "core/attempt.h"

namespace tavro::desktop {

namespace {

constexpr std::size_t kMostPending = 50;
// The queue fills only while the server takes a delivery without answering.
constexpr std::size_t kMostQueued = 500;

}  // namespace

UsageEvents::UsageEvents(Engine& engine) : engine_(engine), thread_([this] { work(); }) {}

void UsageEvents::track(std::string action, std::string outcome) {
    const std::lock_guard lock(mutex_);
    // When the queue is full, the new event is dropped and the older ones stay.
    if (queued_.size() < kMostQueued) queued_.push_back({std::move(action), std::move(outcome)});
    wake_.notify_one();
}

void UsageEvents::flush_pending_events() {
    const std::lock_guard lock(mutex_);
    flush_asked_ = true;
    wake_.notify_one();
}

void UsageEvents::work() {
    std::deque<Event> pending;
    while (true) {
        std::unique_lock lock(mutex_);
        if (!wake_.wait(lock, stop_.token(), [&] { return flush_asked_ || !queued_.empty(); })) return;
        const auto events = std::exchange(queued_, {});
        // Several requests made before the worker wakes merge into one flush.
        const bool flush = std::exchange(flush_asked_, false);
        lock.unlock();

        for (const auto& event : events)
            if (!deliver(event) && pending.size() < kMostPending) pending.push_back(event);
        if (!flush) continue;
        // The list is emptied first, so an event that fails again here is dropped. Events that
        // failed just above get their second try in this same round.
        for (const auto& event : std::exchange(pending, {})) deliver(event);
    }
}

bool UsageEvents::deliver(const Event& event) {
    return succeeds([&] {
        engine_.local("POST", "/local/track", Json{{"action", event.action}, {"outcome", event.outcome}});
    });
}

}  // namespace tavro::desktop
