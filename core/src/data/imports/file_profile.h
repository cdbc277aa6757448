#pragma once

#include <string_view>

#include "base/json.h"
#include "imports/csv.h"
#include "policy/caller.h"

// What an agent is shown of a stored file before it imports it.
namespace tavro {

// Needs `read`, and no access policy on the person: policies say nothing of files.
Json file_profile(const Caller& caller, std::string_view file, std::string_view delimiter);

// The same for a file that is read already. `file` is what was asked for, `name` the stored name.
Json csv_profile(std::string_view file, std::string_view name, const CsvFile& csv);

}  // namespace tavro
