#pragma once

#include "outbox/entry.h"

namespace tavro {

// The provider has the entry's changes. The row takes the values, which are {column: value} without its key, and
// becomes synced; that of a create also takes the provider's ID, or gives way to a row that a run has brought with that
// ID. The entry is done even when its table was purged meanwhile, since the provider has acted. The changes that the
// provider does not have yet (`changes_not_taken`) wait in a new entry.
void complete_entry(db::Connection& db, const OutboxEntry& entry, const std::string& provider_id, const Json& values);

}  // namespace tavro
