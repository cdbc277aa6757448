/*
 * Answers JSON-RPC requests at /mcp from values that a test can change, and on demand plays the
 * OAuth server that guards them. The sign-in is a chain: `approve` keeps the code challenge,
 * `issue_tokens` checks the verifier against it and replaces both tokens, and `answer` compares
 * the authorization header with the newest access token. The handlers that capture `this` read the
 * members at each request, so a change shows in the next answer.
 */
#include "support/remote_peer.h"

#include "base/crypto.h"
#include "net/url.h"
#include "support/json_changes.h"

namespace tavro::test {

namespace {

Json patched(Json value, const Json& changes) {
    merge(value, changes);
    return value;
}

}  // namespace

Reply rpc_result(const KeptRequest& request, const Json& result) {
    return Reply::json({{"jsonrpc", "2.0"}, {"id", member(request.json(), "id")}, {"result", result}});
}

RemotePeer::RemotePeer() {
    serve_structured(Json::array({{{"id", "a"}}, {{"id", "b"}}}));
    on("/mcp", [this](const KeptRequest& request) { return answer(request); });
}

std::vector<KeptRequest> RemotePeer::messages(std::string_view method) const {
    auto all = requests("/mcp");
    std::erase_if(
        all, [&](const KeptRequest& request) { return text_or_empty(member(request.json(), "method")) != method; });
    return all;
}

Reply RemotePeer::answer(const KeptRequest& request) {
    // An empty token means that no sign-in is required, which is the state until `require_sign_in`
    // is called.
    if (!access_token_.empty() && request.header("authorization") != "Bearer " + access_token_)
        return Reply::status(401).header("www-authenticate",
                                         "Bearer resource_metadata=\"" + url("/resource") + "\", scope=\"read\"");
    const Json message = request.json();
    const Json& method = member(message, "method");
    if (method == "tools/list") return rpc_result(request, {{"tools", tools}});
    if (method == "tools/call") return rpc_result(request, tool_result(message["params"]["arguments"]));
    // Any other method, notifications among them, is acknowledged without a result.
    if (method != "initialize") return Reply::status(202);
    const auto reply = rpc_result(request, {{"protocolVersion", "2025-06-18"}});
    return session_id.empty() ? reply : reply.header("mcp-session-id", session_id);
}

void RemotePeer::serve_structured(const Json& structured) {
    tool_result = [structured](const Json&) { return Json{{"structuredContent", structured}}; };
}

void RemotePeer::require_sign_in() {
    // A non-empty value switches on the check in `answer`; clearing the token would switch it off.
    // No issued token equals this value, since those begin with "access-token-".
    expire_access_token();
    on("/resource", [this](const KeptRequest&) {
        return Reply::json(patched({{"resource", address()}, {"authorization_servers", {url()}}}, resource_changes));
    });
    on("/.well-known/oauth-authorization-server", [this](const KeptRequest&) { return Reply::json(metadata()); });
    on("/register", [this](const KeptRequest&) { return Reply::json(registration, 201); });
    on("/authorize", [this](const KeptRequest& request) {
        // `approve` parses a whole address, so the query is put behind one again. The redirect
        // address must have no query of its own, because "?" is added here.
        const auto back = request.parameter("redirect_uri") + "?" + approve(url("/authorize?" + request.query));
        return Reply::status(302).header("location", back);
    });
    on("/token", [this](const KeptRequest& request) { return issue_tokens(request); });
    on("/revoke", Reply::status(200));
}

// Only the latest challenge is kept: a second authorization makes the verifier of the first one
// fail.
std::string RemotePeer::approve(const std::string& authorization_url) {
    const auto query = net::Url::parse(authorization_url).value().query().value();
    challenge_ = net::query_value(query, "code_challenge").value();
    return net::form_encode({{"state", net::query_value(query, "state").value()}, {"code", "the-code"}});
}

// The first grant gives access-token-1 and refresh-token-1. Refreshing with refresh-token-1 gives
// access-token-2 and refresh-token-2, and from then on both earlier tokens are refused.
Reply RemotePeer::issue_tokens(const KeptRequest& request) {
    const bool good = request.field("grant_type") == "refresh_token"
                          ? request.field("refresh_token") == refresh_token_
                          : request.field("code") == "the-code" &&
                                base64url(bytes_of(sha256(request.field("code_verifier")))) == challenge_;
    if (!good) return Reply::json({{"error", "invalid_grant"}}, 400);
    access_token_ = "access-token-" + std::to_string(++grants_);
    refresh_token_ = "refresh-token-" + std::to_string(grants_);
    // The changes touch only the answer; later requests are still compared with the unchanged
    // tokens in the members.
    return Reply::json(patched({{"access_token", access_token_}, {"refresh_token", refresh_token_}}, token_changes));
}

Json RemotePeer::metadata() const {
    return patched({{"issuer", url()},
                    {"authorization_endpoint", url("/authorize")},
                    {"token_endpoint", url("/token")},
                    {"registration_endpoint", url("/register")},
                    {"revocation_endpoint", url("/revoke")},
                    {"code_challenge_methods_supported", {"S256"}}},
                   metadata_changes);
}

}  // namespace tavro::test
