#pragma once

#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "policy/caller.h"

// Which built-in packs a person switched on in a workspace, and for which hooks.
namespace tavro {

// From the id of a pack to its granted hooks. An approval holds for the pack's version only.
using EnabledPacks = std::map<std::string, std::vector<std::string>, std::less<>>;
EnabledPacks read_enabled_packs(db::Connection& db);
// The same, but what cannot be read is not granted.
EnabledPacks enabled_packs(db::Connection& db);

bool grants(const EnabledPacks& packs, std::string_view pack, std::string_view hook);

// {"extensions": [..]}: with the code of every transform, for the person who decides. Needs `read`.
Json packs_console_list(const Caller& caller);
// The same without code, for agents.
Json extension_pack_list(const Caller& caller);

// A person's decision, which replaces the earlier one. The person manages the workspace and sees everything, since a
// policy may mask by a pack. Gives packs_console_list.
Json pack_set(const Caller& caller, std::string_view id, bool enabled, std::span<const std::string> hooks);

}  // namespace tavro
