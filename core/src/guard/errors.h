#pragma once

#include <string>

#include "db/connection.h"
#include "guard/authorizers.h"
#include "store/people.h"

namespace tavro {

// A failed statement as the sentence that an agent reads: what was refused and why, which tables there are, how to go
// on. The connection must carry no authorizer any more. The seconds are those after which the caller interrupts.
std::string sql_error_reword(db::Connection& db, const db::Error& error, const Refusals& refusals, int seconds,
                             const Person& person);

// The texts of SQLite for the two ends that statements are put to from outside.
bool is_interrupted(const db::Error& error);
bool is_refused(const db::Error& error);

}  // namespace tavro
