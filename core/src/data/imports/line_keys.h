#pragma once

#include <string>

#include "imports/csv.h"

namespace tavro {

// Sentences that name the columns, or else the two columns, whose values tell the lines of the file apart, or say that
// it takes more or that none do. Empty where finding out would take too long.
std::string key_advice(const CsvFile& csv);

}  // namespace tavro
