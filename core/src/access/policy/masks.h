#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "db/connection.h"
#include "store/store.h"

// A mask shows a column's value in part. The server's own masks stand in one table; extension packs and the workspace's
// transforms add theirs. On a connection that evaluates policies each mask is an SQL function.
namespace tavro {

// A mask as a column rule names it.
struct Mask {
    std::string name;
    std::vector<std::int64_t> arguments;
    // Made with something that its readers do not know: a secret of the workspace, or the code of a transform, which
    // may hold a salt. Who can put values of their own through it finds out by guessing what it hides.
    bool keyed = false;
    bool operator==(const Mask&) const = default;
};

struct BuiltinMask {
    std::string_view name;
    std::size_t arguments;
    std::int64_t lowest;  // of the argument
    std::int64_t highest;
    std::string_view reveals;  // at most
    std::string_view example;  // of a value, which shows a person what the mask leaves
    // The value as text, and the argument: 0 when there is none.
    db::Value (*apply)(std::string_view text, std::int64_t n);
    // Whether the mask can have made this text.
    bool (*fits)(std::string_view text, std::int64_t n);
};

std::span<const BuiltinMask> builtin_masks();
// Null for an unknown name.
const BuiltinMask* find_builtin_mask(std::string_view name);

// NULL for an unknown mask.
db::Value builtin_mask_apply(const Mask& mask, const db::Value& value);

// Whether the mask can have given this value: what a leak probe asks of every value that it read through a mask.
bool mask_output_fits(const Mask& mask, const db::Value& value);

// "mask(bucket(10))"
std::string describe_mask(const Mask& mask);

// The SQL function of a mask.
std::string mask_function_name(std::string_view mask);
// The mask's function applied to an SQL expression.
std::string mask_call(const Mask& mask, std::string_view expression);

// The limits of a mask that is a script: the characters of its result, and the integers that it takes after the value.
inline constexpr std::size_t kMostTransformCharacters = 200;
inline constexpr std::size_t kMostTransformArguments = 3;

// A transform of an extension pack; its mask is named "<pack>.<transform>".
struct PackMask {
    std::string name;
    std::size_t arguments;
    bool uses_secret = false;  // of the workspace
};

// The masks that are scripts. They are made elsewhere and reach policies through the store's hooks.
struct ScriptMasks {
    std::vector<PackMask> packs;  // in catalogue order
    // Registers the function of every pack mask and of every transform ("x_<name>") of the workspace.
    std::function<void(Store&, db::Connection&)> install;

    // Null for an unknown name.
    const PackMask* find(std::string_view name) const;
};

// The script masks of the workspace. The value is empty when the store was opened without them.
const ScriptMasks& script_masks(const Store& store);

// Registers the functions that policy SQL calls: the masks, and tavro_person_email() for this e-mail. The connection
// must be a reader that is spent() or will be equipped().
void install_policy_functions(Store& store, db::Connection& db, const std::string& email);

// A reader that has these functions and shows the tables as they are stored. The pool keeps it for this person.
Reader reader_with_policy_functions(Store& store, const std::string& email);

}  // namespace tavro
