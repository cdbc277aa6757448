#pragma once

#include "db/connection.h"

namespace tavro {

// Creates the catalogue tables (`_tavro_...`) that are missing and brings older files up to date. Changes nothing in a
// file that has everything.
void update_schema(db::Connection& db);

}  // namespace tavro
