/*
 * Walks a definition alongside the table of known members and copies what is known, while a Judge
 * decides about the rest. known_members handles an object and known_contents the value of a
 * member, and they call each other down the tree. The two public functions differ only in their
 * judges: one refuses, with a suggestion, and the other leaves out.
 */
#include <fmt/format.h>

#include <functional>
#include <set>

#include "base/error.h"
#include "base/json_view.h"
#include "base/similar.h"
#include "base/text.h"
#include "catalog/spec_members.h"
#include "definitions/validation.h"

namespace tavro {

namespace {

// An object of a definition.
struct Place {
    // Both references point into the caller's data, so a Place must not outlive the walk.
    const SpecLevel& level;
    const Json& object;
    std::string path;  // empty for the connector

    std::string path_of(const std::string& name) const {
        return path.empty() ? name : fmt::format("{}.{}", path, name);
    }
};

// Decides about an unknown member: whether it is passed on to its object's own check. Otherwise it is left out.
using Judge = std::function<bool(const Place& place, const std::string& name)>;

Json known_members(const Place& place, const Judge& judge);

// Streams are called as their other refusals call them.
std::string path_of_entry(const std::string& list, const Json& entry, std::size_t number) {
    const auto name = JsonView(entry).text("name");
    if (list == "streams" && !name.empty()) return fmt::format("stream {}", name);
    // Counts from 0, so the third entry of a list is `[2]`.
    return fmt::format("{}[{}]", list, number);
}

Json known_contents(const SpecLevel* level, const Json& value, const std::string& path, const Judge& judge) {
    // What has another shape goes on as it is: its own check tells which one is wanted.
    if (!level || !(level->in_list ? value.is_array() : value.is_object())) return value;
    if (!level->in_list) return known_members({*level, value, path}, judge);
    Json list = Json::array();
    for (const auto& entry : value) {
        // list.size() is the index of the entry, as each one before it has added exactly one.
        const Place place{*level, entry, path_of_entry(path, entry, list.size())};
        list.push_back(entry.is_object() ? known_members(place, judge) : entry);
    }
    return list;
}

Json known_members(const Place& place, const Judge& judge) {
    Json members = Json::object();
    for (const auto& [name, value] : place.object.items()) {
        const auto* known = place.level.find(name);
        // A level with `each` takes any name and checks every value against that one level. A
        // member that is only_stored counts as unknown in what is given.
        if (place.level.each || (known && !known->only_stored)) {
            const auto* inner = place.level.each ? place.level.each : known->inner;
            members[name] = known_contents(inner, value, place.path_of(name), judge);
        } else if (!value.is_null() && judge(place, name)) {
            members[name] = value;
        }
    }
    return members;
}

// The check of `auth` knows which members each kind takes, and refuses every other.
bool is_judged_later(const Place& place) { return &place.level == &kAuthMembers; }

std::vector<std::string> names_at(const SpecLevel& level) {
    std::vector<std::string> names;
    for (const auto& member : level.members)
        if (!member.only_stored) names.emplace_back(member.name);
    return names;
}

[[noreturn]] void refuse(const Place& place, const std::string& name) {
    const auto own = names_at(place.level);
    std::vector<std::string> inner_names;
    for (const auto& member : place.level.members)
        if (member.inner)
            for (const auto& inner : names_at(*member.inner))
                inner_names.push_back(fmt::format("{}.{}", member.name, inner));
    // Names of this level come first. Only if none is near are those one level deeper tried, which
    // are offered with their way, as `outer.inner`.
    auto meant = name_meant(name, own);
    if (!meant) meant = name_meant(name, inner_names);
    throw Error(fmt::format(
        "{}: unknown: nothing was done. {}", place.path_of(name),
        meant ? fmt::format("`{}` was probably meant", *meant) : fmt::format("Known here: {}", join(own, ", "))));
}

}  // namespace

Json refuse_unknown_members(const Json& given, const ConnectorSpec& stored) {
    if (!given.is_object()) return given;
    std::set<std::string> stored_already;
    // This walk only gathers the paths of unknown members in the stored definition; its result is
    // not used.
    known_members({kConnectorMembers, *stored.json, ""}, [&](const Place& place, const std::string& name) {
        stored_already.insert(place.path_of(name));
        return false;
    });
    return known_members({kConnectorMembers, given, ""}, [&](const Place& place, const std::string& name) {
        // Must come before the refusal. If the stored stream `orders` has an unknown `note`, the
        // same member sent back is left out, but a `note` in another stream is refused. Streams
        // are matched by name, so their order may change.
        if (stored_already.contains(place.path_of(name))) return false;
        if (!is_judged_later(place)) refuse(place, name);
        return true;
    });
}

Json without_unknown_members(const Json& given) {
    if (!given.is_object()) return given;
    return known_members({kConnectorMembers, given, ""},
                         [](const Place& place, const std::string&) { return is_judged_later(place); });
}

}  // namespace tavro
