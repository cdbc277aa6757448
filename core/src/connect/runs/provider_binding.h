#pragma once

#include "provider/call_context.h"
#include "sandbox/run.h"

namespace tavro {

// The options of a script that talks to the provider through this context: its connection, its calls, the masking of
// its secrets and its cancel flag. The context must outlive the script.
sandbox::SandboxOptions provider_options(ProviderCallContext& context);

}  // namespace tavro
