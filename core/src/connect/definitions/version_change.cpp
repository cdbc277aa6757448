#include "definitions/version_change.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/error.h"
#include "base/json_view.h"
#include "definitions/connector.h"
#include "definitions/package_checks.h"

namespace tavro {

namespace {

enum class Change { patch, minor, major };

Change stream_change(JsonView before, JsonView after) {
    const auto &columns_before = before.object("mapping"), &columns_after = after.object("mapping");
    for (const auto& [column, path] : columns_before.items()) {
        const auto& type = before["types"].json(column);
        if (!columns_after.contains(column) || (!type.is_null() && type != after["types"].json(column)))
            return Change::major;
    }
    if (before.has("write") != after.has("write")) return before.has("write") ? Change::major : Change::minor;
    return columns_after.size() > columns_before.size() ? Change::minor : Change::patch;
}

Change streams_change(const Json& stored, const Json& changed) {
    const auto& streams = JsonView(stored).list("streams");
    auto change = JsonView(changed).list("streams").size() > streams.size() ? Change::minor : Change::patch;
    for (JsonView before : streams) {
        const auto* after = find_stream(changed, before.text("name"));
        change = std::max(change, after ? stream_change(before, *after) : Change::major);
    }
    return change;
}

[[noreturn]] void refuse_short(std::string_view kind, std::string_view what, const Semver& least) {
    throw Error(fmt::format("semver: this change is a {} change (a stream, column or write was {}): use {} or higher",
                            kind, what, fmt::join(least, ".")));
}

}  // namespace

void require_fitting_semver(const Json& stored, const Json& changed) {
    const auto text = JsonView(changed).text("semver");
    const auto before = parse_semver(JsonView(stored).text("semver")), after = parse_semver(text);
    if (!before || !after || before == after) return;
    if (after < before)
        throw Error(fmt::format("semver: {} is lower than the previous {}", text, fmt::join(*before, ".")));

    const auto change = streams_change(stored, changed);
    const Semver next_major{(*before)[0] + 1, 0, 0}, next_minor{(*before)[0], (*before)[1] + 1, 0};
    if (change == Change::major && after < next_major) refuse_short("major", "removed or changed type", next_major);
    if (change == Change::minor && after < next_minor) refuse_short("minor", "added", next_minor);
}

}  // namespace tavro
