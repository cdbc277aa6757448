#pragma once

#include <chrono>
#include <optional>
#include <stop_token>

#include "outbox/entry.h"
#include "store/store.h"

namespace tavro {

struct Providers;

// One send of an entry that the sender has claimed, in the turn of this person: the check against the provider's
// current record, the handler, and the record of how it ended. After a stop no call begins; of those under way, one
// that only reads is cut off, and one that may change something ends and is recorded. The entry then waits for the next
// start, which repeats what the provider may have carried out under its old key.
//
// While the connection needs a person, the entry waits too, and tells what to do. While the provider is out of reach it
// waits for the given pause, and where the provider asks for a wait, for that. None of these costs a try, and this
// gives the time for which nothing should be sent on the connection; whoever sends then asks `what_person_must_do`.
//
// A failure of the database before the provider has answered says nothing about the entry: it is thrown, and the entry
// stays "sending" until it is queued again as stuck. After the answer the outcome is recorded again and again, since
// nobody else knows it.
std::optional<std::chrono::milliseconds> deliver_entry(Providers& providers, Store& store, const OutboxEntry& entry,
                                                       const std::string& person, std::chrono::milliseconds pause,
                                                       const std::stop_token& stop);

// Refuses an entry that no send would take now, such as one whose write-back is off. A send would put that in the place
// of the reason for which the entry failed.
void check_can_be_sent(Store& store, const OutboxEntry& entry);

}  // namespace tavro
