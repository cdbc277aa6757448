#pragma once

#include <string>

#include "provider/call_context.h"
#include "sandbox/run.h"

namespace tavro {

// Runs a stream's code in a tab of the site, in the browser of the connection's owner. The outcome holds all records,
// with the secrets masked. A browser that is missing or does not answer is part of the outcome, as a failure of the
// code is. A run that used up its budget is not complete.
sandbox::Outcome run_in_page(ProviderCallContext& context, const std::string& code, unsigned call_budget);

}  // namespace tavro
