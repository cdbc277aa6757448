#pragma once

#include "db/connection.h"
#include "store/people.h"

namespace tavro {

// The person, with the persisted views added to their hidden entries whose rows came from a table that is hidden from
// them, also in part. One whose rows came from the catalogue or the history, or from a table that was dropped since
// (policy/earlier_tables.h), may tell of anything, and is hidden from everybody who has a hidden entry. Plain views
// need no entry: the authorizer judges each column that they read.
Person with_hidden_copies(db::Connection& db, const Person& person);

}  // namespace tavro
