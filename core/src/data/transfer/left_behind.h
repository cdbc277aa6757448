#pragma once

#include <string>
#include <vector>

#include "base/json.h"
#include "db/connection.h"
#include "policy/masks.h"
#include "store/store.h"
#include "transfer/contents.h"

// People, their hidden entries and the access policies do not travel with a workspace. So whatever they kept from
// somebody there may be open here, and the administrator is told of it.
namespace tavro {

// The tables and views of the transfer file from which a hidden entry or an access policy kept something. Policies that
// no longer hold, and those of teams without members, count for nothing. They are only read, and none of their SQL
// runs.
std::vector<std::string> tables_kept_from_somebody(db::Connection& db, const ScriptMasks& scripts,
                                                   const TransferContents& contents);

// Who reads these tables in the workspace now: [{tables, readers, in_part}], where those of one entry have the same
// readers. From the people `in_part` something of the tables is kept here too. For the administrator, who may know it,
// once an import is complete: a failure says that it is.
Json readers_of_tables(Store& store, const std::vector<std::string>& tables);

}  // namespace tavro
