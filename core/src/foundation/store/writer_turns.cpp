#include "store/writer_turns.h"

#include <spdlog/spdlog.h>

#include <algorithm>
#include <utility>

namespace tavro {

bool WriterTurns::wait_for_turn(Deadline end, bool is_told) {
    std::unique_lock lock(mutex_);
    const auto place = line_.insert(line_.end(), is_told);
    const bool came =
        released_.wait_until(lock, end, [&] { return writer_ == Writer::free && place == line_.begin(); });
    line_.erase(place);
    if (came)
        writer_ = Writer::held;
    else
        released_.notify_all();
    return came;
}

bool WriterTurns::wanted() {
    const std::lock_guard lock(mutex_);
    return std::ranges::find(line_, true) != line_.end();
}

void WriterTurns::unlock() {
    std::unique_lock lock(mutex_);
    commit_and_release(lock);
}

// A holder commits one batch only, or a steady stream of reads would keep it from answering its own caller. The first
// write that arrives during that commit waits for it and takes the next batch.
void WriterTurns::write_aside(SideWrite write) {
    std::unique_lock lock(mutex_);
    enlist(std::move(write));
    if (writer_ == Writer::held || has_successor_) return;
    has_successor_ = true;
    released_.wait(lock, [&] { return writer_ != Writer::committing_batch; });
    has_successor_ = false;
    if (writer_ == Writer::free) commit_and_release(lock);
}

void WriterTurns::enlist(SideWrite write) {
    if (write.supersedes) {
        if (const auto earlier = superseded_at_.find(write.subject); earlier != superseded_at_.end()) {
            waiting_[earlier->second] = std::move(write);
            return;
        }
    }
    if (waiting_.size() >= most_waiting_) {
        ++discarded_;
        return;
    }
    waiting_.push_back(std::move(write));
    if (waiting_.back().supersedes) superseded_at_[waiting_.back().subject] = waiting_.size() - 1;
}

void WriterTurns::commit_and_release(std::unique_lock<std::mutex>& lock) {
    if (!waiting_.empty()) {
        writer_ = Writer::committing_batch;
        const auto batch = std::exchange(waiting_, {});
        const auto discarded = std::exchange(discarded_, 0);
        superseded_at_.clear();
        lock.unlock();
        if (discarded > 0) spdlog::error("{} reads were not recorded: the writer was busy for too long", discarded);
        commit_(batch);
        lock.lock();
    }
    writer_ = Writer::free;
    released_.notify_all();
}

}  // namespace tavro
