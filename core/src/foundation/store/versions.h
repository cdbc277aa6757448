#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "db/connection.h"

// What a stored answer was computed from: the rows of a persisted view, a recorded figure, what a check found. By this
// it is known whether they are behind their tables, whether these are still the same tables, and which of them go with
// a person who is erased.
namespace tavro {

// {name: version} of all that the SQL reads, as a JSON text: the number of a table's last change, or when a view was
// defined. A persisted view adds the tables that its rows were computed from, in the versions of then. Whoever stores
// an answer stores with it what this gave before the answer was computed. Absent where a persisted view does not tell.
//
// An answer loses this once one of its tables is dropped. It is then told only to whoever sees everything, since a new
// table of that name may lack a column of which it tells. (EarlierRecords.*)
std::optional<std::string> versions_read(db::Connection& db, const std::string& sql);

// SQL for the present version of the table or view whose name the given SQL tells. No number is given twice, so a new
// table under an earlier name has other versions.
std::string present_version(std::string_view name);

// SQL that is true for an answer that was computed from one of the tables, or does not tell from which. Its table has
// the column `versions`.
std::string was_computed_from(const std::vector<std::string>& tables);

// Which persisted views are behind their tables, among those that `tables` has the rows of, in the one sentence that
// every answer says it with. Absent when none is.
std::optional<std::string> behind_their_tables(db::Connection& db, std::span<const std::string> tables);

}  // namespace tavro
