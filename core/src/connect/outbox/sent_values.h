#pragma once

#include <string>
#include <vector>

#include "outbox/entry.h"

namespace tavro {

// What became of the values that an entry wants the service to have, column by column. What is in none of these lists
// was taken.
struct SentValues {
    // The record has no such column, so it says nothing of it.
    std::vector<std::string> unshown;
    // The old value is still there.
    std::vector<std::string> refused;
    // There is a value that is neither the old one nor the one that was sent.
    std::vector<std::string> altered;
    // The send did not carry these: they joined a try that was repeated unchanged, or the service knew the idempotency
    // key and only repeated its answer to an earlier try. `before` is what the service has.
    ColumnChanges missing;
};

// `record` holds {column: value} as the service shows its record after the send.
SentValues judge_sent_values(const OutboxEntry& entry, const Json& record);

}  // namespace tavro
