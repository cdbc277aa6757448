#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "outbox/entry.h"
#include "store/store.h"

// The steps of an entry that the sender takes. Each is one write under the sender's name.
namespace tavro {

inline constexpr std::string_view kWritebackSender = "writeback@local.tavro";

// The entries of one connection are sent one after the other, and those of different connections side by side.
struct OutboxLine {
    std::string connector;
    std::string connection;

    auto operator<=>(const OutboxLine&) const = default;
};
// Those with entries that are due, or whose send began more than 90 seconds ago and was never recorded.
std::set<OutboxLine> due_outbox_lines(Store& store);

// For a line of which nothing is being sent: queues the unrecorded sends again, and keeps their tries.
void requeue_stuck_entries(Store& store, const OutboxLine& line);

struct DueEntry {
    std::int64_t id;
    std::string stream;
    std::string person;
};
// Of each person and stream the first of the line's entries that are due, without those that were `tried` just now. One
// that was put off stands behind those that waited meanwhile, so that a record of which the provider always says
// "later" holds up no other.
std::vector<DueEntry> due_outbox_entries(Store& store, const OutboxLine& line, const std::vector<std::int64_t>& tried);

struct OutboxTrouble {
    std::string connector, stream;
    bool failed;  // it waits otherwise
    std::string error;
};
// The streams with changes that failed, or that wait after a send, with one of their errors.
std::vector<OutboxTrouble> outbox_troubles(db::Connection& db);

// Claims a queued entry and gives it as it is then: a change may have joined it. Absent when it is queued no longer.
std::optional<OutboxEntry> claim_entry(Store& store, std::int64_t id);

// Stores the payload of an entry that is being sent.
void save_entry_payload(Store& store, const OutboxEntry& entry);

// As `complete_entry`, all or nothing, or as `complete_entry_elsewhere` where the connection has left the entry's
// source by the time of the write. What was cancelled meanwhile stays so.
bool finish_entry(Store& store, const OutboxEntry& entry, const std::string& provider_id, const Json& values,
                  const std::string& remark, const std::function<bool(db::Connection&)>& has_left_source);

// The connection of an entry that is being sent cannot be used before a person acts. This entry and all others that are
// due for the connection tell what to do and wait, until `hasten_outbox_entries` or for an hour. The send does not
// count.
void leave_entry_to_person(Store& store, const OutboxEntry& entry, std::string_view what_to_do);

// In these three the entry changes even when its row cannot, as after a purge of its table.
void retry_entry_later(Store& store, const OutboxEntry& entry, std::string_view error, std::chrono::seconds delay);
void record_entry_failure(Store& store, const OutboxEntry& entry, std::string_view error,
                          std::optional<OwnError> own_error);
void record_entry_conflict(Store& store, const OutboxEntry& entry, const Json& record);

}  // namespace tavro
