#include "store/read_gate.h"

namespace tavro {

ReadGate::Pass::Pass(ReadGate& gate, bool reads) : gate_(&gate), reads_(reads), thread_(std::this_thread::get_id()) {
    std::unique_lock lock(gate.mutex_);
    if (reads) gate.changed_.wait(lock, [&] { return !gate.closed_ || gate.inside_.contains(thread_); });
    ++gate.inside_[thread_];
    gate.readers_ += reads;
}

ReadGate::Pass::~Pass() {
    if (!gate_) return;
    const std::lock_guard lock(gate_->mutex_);
    const auto place = gate_->inside_.find(thread_);
    if (--place->second == 0) gate_->inside_.erase(place);
    gate_->readers_ -= reads_;
    if (gate_->closed_ && gate_->readers_ == 0) gate_->changed_.notify_all();
}

ReadGate::Closed::Closed(ReadGate& gate) : gate_(gate) {
    const std::lock_guard lock(gate.mutex_);
    gate.closed_ = true;
}

ReadGate::Closed::~Closed() {
    const std::lock_guard lock(gate_.mutex_);
    gate_.closed_ = false;
    gate_.changed_.notify_all();
}

bool ReadGate::Closed::wait_for_readers(std::chrono::milliseconds patience) {
    std::unique_lock lock(gate_.mutex_);
    return gate_.changed_.wait_for(lock, patience, [&] { return gate_.readers_ == 0; });
}

}  // namespace tavro
