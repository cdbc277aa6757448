#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace tavro {

// A transform that the server brings along.
struct PackTransform {
    std::string_view name;
    std::span<const std::string_view> hooks;  // where it may run, once a person grants it
    std::size_t arguments;                    // integers after the value
    bool uses_secret;                         // computed with a secret of the workspace
    std::string_view reads;                   // gives nothing for other values
    std::string_view gives;                   // the type of the columns that hold its results
    std::string_view reveals;                 // at most
    std::string_view code;

    bool offers(std::string_view hook) const;
};

// The hooks: "policy" (a mask of access policies), "fetch" (rewrites a column before a connector stores it) and "view"
// (an SQL function on every connection). "table" is reserved.
struct BuiltinPack {
    std::string_view id;
    std::string_view name;
    std::string_view version;
    std::string_view purpose;
    std::span<const PackTransform> transforms;
};

std::span<const BuiltinPack> builtin_packs();
// Null for an unknown id.
const BuiltinPack* find_builtin_pack(std::string_view id);

// "<pack>.<transform>", as access policies and connector streams name it.
std::string pack_transform_name(const BuiltinPack& pack, const PackTransform& transform);
// "<pack>_<transform>", as SQL calls what has the view hook.
std::string view_function_name(const BuiltinPack& pack, const PackTransform& transform);

struct FoundTransform {
    const BuiltinPack& pack;
    const PackTransform& transform;
};
std::optional<FoundTransform> find_pack_transform(std::string_view name);

}  // namespace tavro
