#pragma once

#include <string>

#include "remote_mcp/discovery.h"
#include "remote_mcp/server_notes.h"
#include "store/store.h"

namespace tavro {

// What a discovery of the address found within the last day, else or with `force` a fresh one, whose failure text goes
// into the notes. With `force` the next sign-in also registers anew. It never fails. The kinds "error" and
// "unreachable" are not cached.
ProviderMeta probe_mcp_server(const AuthClient& client, ServerNotes& notes, Store& store, const std::string& address,
                              bool force = false);

}  // namespace tavro
