#pragma once

#include <string>

#include "base/json.h"
#include "policy/caller.h"

namespace tavro {

// Seals a plain table to the stream that fills it: the table gets the system columns and the key of a stream's table,
// and from then on only that stream writes it. Needs `schema`, and all columns and rows of the table seen.
Json table_seal(const Caller& caller, const std::string& table);

}  // namespace tavro
