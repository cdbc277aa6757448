#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/text.h"
#include "db/connection.h"

// Tables that are being dropped. A copy of the workspace is made first, which takes long in a large one, and from its
// moment on nobody writes these tables: whatever came later would be lost. The writer's connection knows their names,
// so that they are open again in the next process. (Backups.OthersWriteWhileACopyIsMade)
namespace tavro {

using TableNames = std::set<std::string, AsciiCaseLess>;

const TableNames& closed_tables(db::Connection& writer);
// Refuses a table that somebody else is dropping.
void close_tables(db::Connection& writer, const std::vector<std::string>& tables);
void open_table(db::Connection& writer, std::string_view table);

}  // namespace tavro
