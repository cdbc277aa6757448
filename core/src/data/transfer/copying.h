#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "db/connection.h"
#include "store/catalogue_tables.h"

// Copies objects and rows from the transfer file, which is attached as "src", into the workspace. Everything runs in
// the caller's transaction, and nothing writes to the file.
namespace tavro {

bool file_has_table(db::Connection& db, std::string_view name);

// Creates the table with its indexes, and gives the number of its rows. The name must be free.
std::int64_t copy_table(db::Connection& db, const std::string& name);
// False when the file has no definition of the view.
bool copy_view(db::Connection& db, const std::string& name);

// Copies the columns that both sides have. Nothing happens where one of them lacks the table, or it is not imported.
void transfer_copy_table(db::Connection& db, const CatalogueTable& table);

// The largest version or id that is taken from the file. A forged one near the largest integer would leave none for
// what comes after it.
inline constexpr std::int64_t kLargestImportedNumber = 1'000'000'000'000;

// Makes the workspace's next runs get higher ids than the file's. A run takes the rows that carry its id for seen at
// the provider, and the file's rows carry the ids of the file's runs.
void skip_imported_run_ids(db::Connection& db);

}  // namespace tavro
