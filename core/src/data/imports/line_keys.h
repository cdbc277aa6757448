#pragma once

#include <string>

#include "imports/csv.h"

namespace tavro {

// A sentence that names the column, or else the two columns, whose values tell the lines of the file apart, or says
// that there are none. Empty where finding out would take too long.
std::string key_advice(const CsvFile& csv);

}  // namespace tavro
