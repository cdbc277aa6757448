#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "db/connection.h"
#include "guard/authorizers.h"

namespace tavro {

// Whether a table exists for the person who asks.
using Shows = std::function<bool(std::string_view table)>;

// A failed statement as the sentence that an agent reads: what was refused and why, which tables there are, how to go
// on. The connection must carry no authorizer any more. The seconds are those after which the caller interrupts.
std::string sql_error_reword(db::Connection& db, const db::Error& error, const Reasons& reasons, std::int64_t seconds,
                             const Shows& shows);

// The same for a query on policy views.
std::string policy_error_text(const db::Error& error, const InstalledViews& views, std::int64_t seconds);

}  // namespace tavro
