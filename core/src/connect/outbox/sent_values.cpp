#include "outbox/sent_values.h"

#include <algorithm>

#include "base/text.h"
#include "outbox/same_value.h"

namespace tavro {

namespace {

// The columns that the entry sets, with their latest values.
Json wanted_values(const OutboxEntry& entry) {
    const auto& payload = entry.payload;
    auto wanted = entry.op == OutboxOp::create ? payload.latest.values : payload.latest.changes.after;
    // A column of a new record that was emptied after a try is not among its values.
    for (const auto& [column, earlier] : payload.superseded.items()) wanted[column];
    for (const auto& column : payload.deferred) wanted[column];
    return wanted;
}

}  // namespace

SentValues judge_sent_values(const OutboxEntry& entry, const Json& record) {
    const auto& payload = entry.payload;
    const auto& before = payload.latest.changes.before;
    SentValues result;
    const auto add_missing = [&](const std::string& column, const Json& theirs, const Json& ours) {
        result.missing.before[column] = theirs;
        result.missing.after[column] = ours;
    };
    const auto wanted = wanted_values(entry);
    for (const auto& [column, ours] : wanted.items()) {
        const auto& theirs = member(record, column);
        const auto is_theirs = [&](const Json& value) { return is_same_value(value, theirs); };
        if (contains(payload.deferred, column)) {
            add_missing(column, record.contains(column) ? theirs : member(payload.to_send().values, column), ours);
        } else if (!record.contains(column)) {
            result.unshown.push_back(column);
        } else if (is_theirs(ours)) {
            continue;
        } else if (contains(payload.blind, column)) {
            // Whether it is an old value would tell whoever wrote this one whether they have guessed that.
            result.altered.push_back(column);
        } else if (std::ranges::any_of(member(payload.superseded, column), is_theirs)) {
            add_missing(column, theirs, ours);
        } else if (before.contains(column) && is_theirs(before.at(column)) && !is_same_number(ours, theirs)) {
            result.refused.push_back(column);
        } else {
            result.altered.push_back(column);
        }
    }
    return result;
}

}  // namespace tavro
