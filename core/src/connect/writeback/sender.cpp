#include "writeback/sender.h"

#include <spdlog/spdlog.h>

#include <algorithm>

#include "provider/providers.h"
#include "writeback/delivery.h"

namespace tavro {

namespace {

using namespace std::chrono_literals;

constexpr std::int64_t kUsualRatePerMinute = 60;
constexpr std::chrono::minutes kLongestPause{1};

struct StreamRate {
    std::string stream;  // "<connector>.<stream>"
    std::int64_t per_minute;
};

// An entry whose stream is gone or unreadable has the usual rate: its send then says what is wrong.
StreamRate rate_of_entry(db::Connection& db, std::int64_t id) {
    auto row = db.prepare("SELECT connector, stream FROM _tavro_outbox WHERE id=?");
    row.bind_all(id).step();
    const auto connector = find_connector(db, row.view(0));
    const auto* stream = connector ? find_stream(connector->spec, row.view(1)) : nullptr;
    const auto rate =
        stream && stream->write ? stream->write->rate_per_minute.value_or(kUsualRatePerMinute) : kUsualRatePerMinute;
    return {fmt::format("{}.{}", row.view(0), row.view(1)), std::max<std::int64_t>(rate, 1)};
}

}  // namespace

void OutboxSender::tick(Store& store) try {
    if (stop_.stop_requested()) return;
    for (const auto& line : due_outbox_lines(store)) start(store, line);
} catch (const std::exception& error) {
    spdlog::error("the outbox of workspace '{}': {}", store.workspace(), error.what());
}

void OutboxSender::finish() {
    std::unique_lock lock(mutex_);
    ended_.wait(lock, [&] { return busy_ == 0; });
}

void OutboxSender::start(Store& store, const OutboxLine& name) {
    const std::lock_guard lock(mutex_);
    const GrowingPause pause(providers_.settings.first_write_delay, kLongestPause);
    auto& line = lines_.try_emplace({store.workspace(), name}, Line{.pause = pause}).first->second;
    if (line.busy || std::chrono::steady_clock::now() < line.next_try) return;
    line.busy = pool_.post([this, &store, name, &line] {
        run(store, name, line);
        const std::lock_guard end(mutex_);
        line.busy = false;
        --busy_;
        ended_.notify_all();
    });
    busy_ += line.busy;
}

void OutboxSender::run(Store& store, const OutboxLine& name, Line& line) {
    const auto rest = [&](std::chrono::milliseconds time) {
        line.next_try = std::chrono::steady_clock::now() + time;
        line.pause.take();
    };
    try {
        requeue_stuck_entries(store, name);
        for (const auto id : due_outbox_entries(store, name)) {
            if (stop_.stop_requested()) return;
            if (const auto time = send_if_allowed(store, id, line)) return rest(*time);
            line.pause.reset();
        }
    } catch (const std::exception& error) {
        spdlog::error("the outbox of '{}' in workspace '{}': {}", name.connector, store.workspace(), error.what());
        rest(line.pause.next());
    }
}

std::optional<std::chrono::milliseconds> OutboxSender::send_if_allowed(Store& store, std::int64_t id,
                                                                       const Line& line) {
    const auto rate = rate_of_entry(*store_reader(store), id);
    if (!take_turn(rate.stream, rate.per_minute)) return std::nullopt;
    const auto entry = claim_entry(store, id);
    return entry ? deliver_entry(providers_, store, *entry, line.pause.next(), stop_) : std::nullopt;
}

bool OutboxSender::take_turn(const std::string& stream, std::int64_t rate_per_minute) {
    const std::lock_guard lock(mutex_);
    const auto now = std::chrono::steady_clock::now();
    const auto last = last_sends_.find(stream);
    if (last != last_sends_.end() && now - last->second < 60'000ms / rate_per_minute) return false;
    last_sends_[stream] = now;
    return true;
}

}  // namespace tavro
