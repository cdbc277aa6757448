#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "remote_mcp/auth_requests.h"
#include "remote_mcp/server_notes.h"
#include "store/store.h"

// Finds out whether a remote MCP server answers, and how one signs in to it.
namespace tavro {

// The endpoints have passed the address rule; one that the server lacks is empty.
struct ProviderMeta {
    // "none", "token", "oauth_auto", "oauth_preregistered_known", "needs_setup", "error" or "unreachable".
    std::string kind;
    std::string issuer = {};
    std::string authorization_endpoint = {};
    std::string token_endpoint = {};
    std::string registration_endpoint = {};
    std::string revocation_endpoint = {};
    std::string resource = {};
    std::vector<std::string> scopes = {};
    std::string named_scopes = {};  // by the server's own refusal, with a blank between them
    // How to sign in by the word of a tool call that was refused, for a server that is open until then; empty for any
    // other.
    std::string refused_call = {};
    // The tool that was called; empty where the list of tools was refused.
    std::string refused_tool = {};
    bool cimd = false;         // the address of a client-identity document serves as client id
    bool iss_param = false;    // the authorization server names itself in the browser's return
    std::string failure = {};  // of this look, for a person; empty where there is nothing to tell
};

// Whether a person can sign in through their browser.
bool offers_sign_in(const ProviderMeta& meta);

// Never fails: every failure is a kind. No credentials are sent. `refused_call` is that of an earlier look.
ProviderMeta discover_provider(const AuthClient& client, const std::string& address, const std::string& refused_call);

// A public client id that was registered by hand at a provider which offers no other way to get one.
std::optional<std::string> builtin_client_id(std::string_view issuer);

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
