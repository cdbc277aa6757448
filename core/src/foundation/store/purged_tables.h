#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "store/dependencies.h"
#include "store/store.h"

// Tables that went when their connector was detached, and what cannot be computed since.
namespace tavro {

struct PurgedTable {
    std::string connector, stream;
    std::vector<std::string> columns;
    std::string purged_at, backup;
};
std::optional<PurgedTable> find_purged_table(db::Connection& db, std::string_view table);

// The sentence "source_missing: ..." that says what was lost and how to get it back; absent for a table that was not
// purged.
std::optional<std::string> purged_table_sentence(db::Connection& db, std::string_view table);

// Every definition that needs a purged table, by itself or through another one, with the sentence of that table.
std::map<Definition, std::string> missing_sources(db::Connection& db);
// The same for tables and views that are gone in whatever way.
std::set<Definition> definitions_without_source(db::Connection& db);

// The same sentences under every name by which a read may reach such a view, its stored table's included.
std::map<std::string, std::string, std::less<>> missing_source_objects(Store& store);

}  // namespace tavro
