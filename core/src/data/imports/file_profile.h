#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "imports/csv.h"
#include "policy/caller.h"

// What an agent is shown of a stored file before it imports it.
namespace tavro {

// What the caller has answered already, so that nobody asks for it.
struct Answered {
    bool date_order = false, decimal = false;
};

// Needs `read`, and no access policy on the person: policies say nothing of files.
Json file_profile(const Caller& caller, std::string_view file, const CsvFormat& format, Answered answered = {});

// The same for a file that is read already. `file` is what was asked for, `name` the stored name. Where most cells of a
// column have a digit, `words` are the others, since they may be `no_value`.
Json csv_profile(std::string_view file, std::string_view name, const CsvFile& csv);

// What deserves a look in how the file was read; empty for most files. `encoding_assumed` shows words by
// which a person sees whether its letters are right. `header_line` is told where it is not the first one, and 0 where
// the columns are named column_1 and so on. `lines_above` and `lines_below` are those around the table, which are no
// rows.
Json reading_remarks(const CsvFile& csv);

// One question for all that only a person can tell, with the arguments that take the answers; empty where the file
// leaves nothing open.
std::string open_question(const CsvFile& csv, Answered answered);

}  // namespace tavro
