#include "writeback/sender.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <algorithm>
#include <ranges>

#include "provider/providers.h"
#include "writeback/delivery.h"

namespace tavro {

namespace {

using namespace std::chrono_literals;

constexpr std::int64_t kUsualRatePerMinute = 60;
constexpr std::chrono::minutes kLongestPause{1};
// So long a line waits for the turn of a stream. Meanwhile the entries of its other streams wait too.
constexpr std::chrono::seconds kLongestWaitForTurn{1};

// An entry whose stream is gone or unreadable has the usual rate: its send then says what is wrong.
std::int64_t rate_per_minute(Store& store, const std::string& connector_name, const std::string& stream_name) {
    const auto connector = find_connector(*store_reader(store), connector_name);
    const auto* stream = connector ? find_stream(connector->spec, stream_name) : nullptr;
    const auto rate = stream && stream->write ? stream->write->rate_per_minute : std::nullopt;
    return std::max<std::int64_t>(rate.value_or(kUsualRatePerMinute), 1);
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

void OutboxSender::Line::rest(std::chrono::milliseconds time) {
    next_try = std::chrono::steady_clock::now() + time;
    pause.take();
}

// The next tick would come too late for most rates.
void OutboxSender::run(Store& store, const OutboxLine& name, Line& line) try {
    std::optional<Deadline> next_turn;
    do {
        next_turn = send_due_entries(store, name, line);
    } while (next_turn && *next_turn <= deadline_after(kLongestWaitForTurn) && sleep_until(stop_, *next_turn));
} catch (const std::exception& error) {
    spdlog::error("the outbox of '{}' in workspace '{}': {}", name.connector, store.workspace(), error.what());
    line.rest(line.pause.next());
}

std::optional<Deadline> OutboxSender::send_due_entries(Store& store, const OutboxLine& name, Line& line) {
    std::map<std::string, Deadline> next_turns;  // of the streams for which it is too early
    std::vector<DueEntry> due;
    do {
        std::erase_if(next_turns, [](const auto& turn) { return turn.second <= std::chrono::steady_clock::now(); });
        requeue_stuck_entries(store, name);
        const auto waiting = next_turns | std::views::keys;
        due = due_outbox_entries(store, name, {waiting.begin(), waiting.end()});
        for (const auto& [id, stream] : due) {
            if (stop_.stop_requested()) return std::nullopt;
            if (next_turns.contains(stream)) continue;
            const auto rate = rate_per_minute(store, name.connector, stream);
            if (const auto next_turn = take_turn(fmt::format("{}.{}", name.connector, stream), rate)) {
                next_turns[stream] = *next_turn;
                continue;
            }
            const auto entry = claim_entry(store, id);
            if (!entry) continue;
            if (const auto time = deliver_entry(providers_, store, *entry, line.pause.next(), stop_)) {
                line.rest(*time);
                return std::nullopt;
            }
            line.pause.reset();
        }
    } while (due.size() == kMostDueEntries);
    return next_turns.empty() ? std::nullopt : std::optional(std::ranges::min(next_turns | std::views::values));
}

std::optional<Deadline> OutboxSender::take_turn(const std::string& stream, std::int64_t rate_per_minute) {
    const std::lock_guard lock(mutex_);
    const auto now = std::chrono::steady_clock::now();
    const auto [last, is_first] = last_sends_.try_emplace(stream, now);
    const auto next_turn = last->second + 60'000ms / rate_per_minute;
    if (!is_first && now < next_turn) return next_turn;
    last->second = now;
    return std::nullopt;
}

}  // namespace tavro
