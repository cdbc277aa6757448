#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "support/peer.h"

namespace tavro::test {

// The response to a JSON-RPC request.
Reply rpc_result(const KeptRequest& request, const Json& result);

// A scripted MCP server at /mcp, which `require_sign_in` makes its own authorization server too. A test changes its
// members only while no request is under way.
class RemotePeer : public Peer {
  public:
    RemotePeer();

    std::string address() const { return url("/mcp"); }
    // Those of one JSON-RPC method.
    std::vector<KeptRequest> messages(std::string_view method) const;
    // The server's own answer, for a script that changes some of them.
    Reply answer(const KeptRequest& request);

    Json tools = Json::array({{{"name", "list_items"}}});
    // The result of a tool call, from its arguments.
    std::function<Json(const Json&)> tool_result;
    void serve_structured(const Json& structured);
    std::string session_id;  // empty: no sessions

    // From here on the server wants the newest access token. Tokens are "access-token-<n>" and "refresh-token-<n>", and
    // each refresh token serves once.
    void require_sign_in();
    // Plays the person at the authorization address, and gives the query with which the browser returns.
    std::string approve(const std::string& authorization_url);
    Reply issue_tokens(const KeptRequest& request);
    // The server forgets the access token, as at its expiry.
    void expire_access_token() { access_token_ = "expired"; }

    // Merged into the documents and answers: null removes a member.
    Json resource_changes = Json::object(), metadata_changes = Json::object(), token_changes = Json::object();
    Json registration = {{"client_id", "client-one"}};

  private:
    Json metadata() const;

    std::string access_token_, refresh_token_, challenge_;
    int grants_ = 0;
};

}  // namespace tavro::test
