#pragma once

#include <string>
#include <string_view>

#include "remote_mcp/discovery.h"
#include "remote_mcp/server_notes.h"
#include "store/store.h"

namespace tavro {

// What a discovery finds, whose failure text goes into the notes. Never fails.
ProviderMeta look_at_mcp_server(const AuthClient& client, ServerNotes& notes, Store& store, const std::string& address);

// The server refused a call in a session that it had opened to everybody, so it needs a sign-in after all. The
// challenge is that of its refusal. The tool is empty for a look at their list. Never fails.
void note_refused_call(Store& store, const std::string& address, std::string_view tool, const std::string& challenge);
// The server has answered such a call without a sign-in. A refusal of the same call is forgotten, and the server looked
// at anew. False while the refusal of another tool stands.
bool settles_refused_call(Store& store, const std::string& address, std::string_view tool);

// The way to sign in that was found within the last day, else or with `force` a fresh look. A server that asked for no
// sign-in, or could not tell of one, may do so by now, so it is always looked at. With `force` the next sign-in also
// registers anew.
ProviderMeta probe_mcp_server(const AuthClient& client, ServerNotes& notes, Store& store, const std::string& address,
                              bool force = false);

}  // namespace tavro
