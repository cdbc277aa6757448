#pragma once

#include <fmt/format.h>

#include <algorithm>
#include <span>

#include "base/error.h"
#include "base/json_view.h"
#include "catalog/spec_members.h"

namespace tavro {

// How one member of an object is checked. It gives the form in which the value is stored, and null for what is not. The
// value of a missing member is null.
template <typename Checks>
struct MemberCheck {
    std::string_view name;
    Json (Checks::*check)(const Json& value);
};

// Adds the stored form of each member that the level knows, in its order, to `stored`. A member whose check somebody
// forgot is refused, so that nothing is stored unchecked or dropped unseen.
template <typename Checks>
void check_members(const SpecLevel& level, Checks& checks, std::span<const MemberCheck<Checks>> rows, JsonView given,
                   Json& stored) {
    for (const auto& member : level.members) {
        if (member.only_stored) continue;
        const auto row = std::ranges::find(rows, member.name, &MemberCheck<Checks>::name);
        if (row == rows.end()) throw Error(fmt::format("{}: nothing checks this member", member.name));
        if (Json value = (checks.*row->check)(given.json(member.name)); !value.is_null())
            stored[std::string(member.name)] = std::move(value);
    }
}

}  // namespace tavro
