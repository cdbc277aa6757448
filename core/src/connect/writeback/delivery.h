#pragma once

#include "outbox/entry.h"
#include "store/store.h"

namespace tavro {

struct Providers;

// One send of an entry that the sender has claimed: the check against the provider's current record, the handler, and
// the record of how it ended. Nothing cancels it, since a write that is on its way must be recorded.
//
// A failure of the database before the provider has answered says nothing about the entry: it is thrown, and the entry
// stays "sending" until it is queued again as stuck.
void deliver_entry(Providers& providers, Store& store, const OutboxEntry& entry);

}  // namespace tavro
