#pragma once

#include <span>
#include <string_view>

#include "catalog/connector_spec.h"

// The members that a connector's definition may have. A new one is a row of the tables in spec_members.cpp: without it
// the member is refused where an agent sends it, and nobody can read it. definitions/validation.cpp and
// definitions/stream_rules.cpp check and store it.
namespace tavro {

struct SpecLevel;

// Where a member is read from.
struct SpecSource {
    const StoredPart& definition;
    const Json& value;
    const SpecLevel* inner;
};

struct SpecMember {
    std::string_view name;
    void (*read)(const SpecSource& from, void* part) = nullptr;  // absent where only the JSON is shown
    const SpecLevel* inner = nullptr;                            // the members of its object, or of each in its list
    // Whether a person approves it together with the write handlers. What decides what is sent, and where, does count,
    // and so does whatever nobody has thought about.
    bool approved = true;
    // Definitions of earlier builds may have it, and it is read there. A new one may not.
    bool only_stored = false;
};

// The members of one object, in the order in which they are checked and stored.
struct SpecLevel {
    std::span<const SpecMember> members;
    const SpecLevel* each = nullptr;  // of an object whose members have free names: what each of them holds
    bool in_list = false;             // the definition has a list of such objects

    const SpecMember* find(std::string_view name) const;
};

extern const SpecLevel kConnectorMembers, kStreamMembers, kWriteMembers, kAuthMembers;

}  // namespace tavro
