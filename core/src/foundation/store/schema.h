#pragma once

#include "db/connection.h"

namespace tavro {

// Creates the catalogue tables (`_tavro_...`) that are missing and brings older files up to date. A file that has
// everything is only read: `export-space` opens it beside a running server, whose writes a write lock would fail.
void update_schema(db::Connection& db);

// Earlier builds called questions metrics and kept them in a table of their own. This adds those that are no questions
// yet.
void copy_metrics(db::Connection& db);

// Lets everybody write the tables that only a recipe may load which does not exist: an earlier release imported tables
// without their recipes.
void free_tables_without_recipe(db::Connection& db);

}  // namespace tavro
