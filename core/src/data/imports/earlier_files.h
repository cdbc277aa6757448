#pragma once

#include <string>
#include <vector>

#include "catalog/visible.h"
#include "db/connection.h"
#include "imports/settings.h"

// What the files that a recipe has loaded tell of the next one.
namespace tavro {

// The order in which the dates of these files were read, for a recipe that has none noted: that of the newest which
// shows it, among those that are still stored. Where none does, it was the usual one, and may have been wrong. Files of
// other tables do not count: they may be those of an earlier recipe of this name.
EarlierFiles::Dates dates_of_stored_files(db::Connection& db, const ImportSettings& settings,
                                          const std::vector<VisibleField>& fields);

// For a recipe whose key holds a date: which rows would stay beside the new ones if the earlier files were loaded again
// in the other order, and how to remove them. Ends with the statement that does it. Empty when there are none.
std::string rows_that_would_stay(db::Connection& db, const ImportSettings& settings,
                                 const std::vector<VisibleField>& fields);

}  // namespace tavro
