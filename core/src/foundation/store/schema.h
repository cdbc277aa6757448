#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "db/connection.h"

namespace tavro {

// Creates the catalogue tables (`_tavro_...`) that are missing and brings older files up to date. A file that has
// everything is only read: `export-space` opens it beside a running server, whose writes a write lock would fail.
//
// Gives what the workspace has to do without, because a page is damaged or the disk is full. After a damaged page a
// connection fails everything else, so `replace_damaged` then puts a new one in its place, before the next part.
std::vector<std::string> update_schema(
    db::Connection& db, const std::function<void()>& replace_damaged = [] {});

// Earlier builds called questions metrics and kept them in a table of their own. This adds those that are no questions
// yet.
void copy_metrics(db::Connection& db);

// For whoever changes the outbox otherwise than its triggers know.
void count_outbox(db::Connection& db);

// Lets everybody write the tables that only a recipe may load which does not exist: an earlier release imported tables
// without their recipes.
void free_tables_without_recipe(db::Connection& db);

// Some imported tables have no key, so the history names their rows by their numbers. A copy of the file keeps these
// only for a table with an index. This gives such tables one without entries.
void keep_row_numbers(db::Connection& db);

// Earlier releases took some texts for no value in every file, and asked nobody. Their recipes and streams
// still do. `schema` is the file that lists their tables, as SQL names it.
void keep_texts_for_no_value(db::Connection& db, std::string_view schema);

}  // namespace tavro
