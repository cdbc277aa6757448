#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/json.h"
#include "db/connection.h"
#include "imports/settings.h"
#include "policy/caller.h"

// Import settings saved under a name, to be used on every new file of the same kind. The table of a recipe is loaded by
// its imports alone.
namespace tavro {

struct ImportRecipe {
    std::int64_t version;
    Json settings;
    EarlierFiles earlier;
};
// A recipe for a table that is hidden from the caller is refused like an unknown one. Whoever sees the table is told
// its owner, and so the recipe's name, but not the settings where they name a hidden column.
ImportRecipe load_import_recipe(db::Connection& db, const Sight& sight, std::string_view name);

// Notes how a file of the recipe was read, within the caller's transaction. What the file did not show stays as it was.
void remember_earlier_files(db::Connection& db, std::string_view recipe, const EarlierFiles& shown);

// The owner id of the table that a recipe loads.
std::string recipe_owner(std::string_view recipe);

// Seals the table to the recipe, within the caller's transaction. Refuses a table that has another owner or that a
// connector stream fills; a table that does not exist is left for the first import.
void seal_recipe_table(db::Connection& db, const Sight& sight, std::string_view recipe, const std::string& table);

// Gives people the table back that the recipe loads, before it is saved with this one. A table that somebody else owns
// by now is left alone.
void release_former_table(db::Connection& db, const Sight& sight, std::string_view recipe, const std::string& table);

// Saves a new version in place of the old one, seals its table and releases the former one. Refuses a caller under an
// access policy.
Json import_recipe_save(const Caller& caller, std::string_view name, const Json& arguments);

// Takes a recipe away. The tables that it fills are then written like any others, and the log of its imports stays.
// Refuses a caller under an access policy.
Json import_recipe_remove(const Caller& caller, const std::string& name);

Json import_recipe_get(const Caller& caller, std::string_view name);

// The recipes of the tables that the person sees, whose `spec` is null where it names a hidden column, and the newest
// imports except those of other recipes and into hidden tables. A caller under an access policy is shown no import.
Json import_list(const Caller& caller);

}  // namespace tavro
