#include <fmt/format.h>

#include <algorithm>

#include "base/error.h"
#include "base/text.h"
#include "definitions/connector.h"
#include "definitions/package_checks.h"
#include "definitions/validation.h"

namespace tavro {

namespace {

enum class Change { patch, minor, major };

Change stream_change(const StreamSpec& before, const StreamSpec& after) {
    for (const auto& column : before.mapping) {
        const auto type = before.types.find(column), now = after.types.find(column);
        if (!contains(after.mapping, column) ||
            (type != before.types.end() && (now == after.types.end() || now->second != type->second)))
            return Change::major;
    }
    if (before.write.has_value() != after.write.has_value()) return before.write ? Change::major : Change::minor;
    return after.mapping.size() > before.mapping.size() ? Change::minor : Change::patch;
}

Change streams_change(const ConnectorSpec& stored, const ConnectorSpec& changed) {
    auto change = changed.streams.size() > stored.streams.size() ? Change::minor : Change::patch;
    for (const auto& before : stored.streams) {
        const auto* after = find_stream(changed, before.name);
        change = std::max(change, after ? stream_change(before, *after) : Change::major);
    }
    return change;
}

[[noreturn]] void refuse_short(std::string_view kind, std::string_view what, const Semver& least) {
    throw Error(fmt::format("semver: this change is a {} change (a stream, column or write was {}): use {} or higher",
                            kind, what, fmt::join(least, ".")));
}

}  // namespace

void require_fitting_semver(const ConnectorSpec& stored, const ConnectorSpec& changed) {
    const auto text = changed.semver.value_or("");
    const auto before = parse_semver(stored.semver.value_or("")), after = parse_semver(text);
    if (!before || !after || before == after) return;
    if (after < before)
        throw Error(fmt::format("semver: {} is lower than the previous {}", text, fmt::join(*before, ".")));

    const auto change = streams_change(stored, changed);
    const Semver next_major{(*before)[0] + 1, 0, 0}, next_minor{(*before)[0], (*before)[1] + 1, 0};
    if (change == Change::major && after < next_major) refuse_short("major", "removed or changed type", next_major);
    if (change == Change::minor && after < next_minor) refuse_short("minor", "added", next_minor);
}

}  // namespace tavro
