#pragma once

#include "sign_in/live_connectors.h"
#include "transfer/import.h"

namespace tavro {

// import_transfer_file with all that connectors need of it. An imported connector counts as a change of the one with
// its name, so it inherits no schedule, and neither an approval nor a secret that was given for something else. The
// answer's `left_behind` tells who reads here what was kept from somebody there, as readers_of_tables gives it.
Json import_transfer_with_connectors(LiveConnectors& live, Store& store, const TransferFile& file, bool overwrite);

}  // namespace tavro
