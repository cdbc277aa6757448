/*
 * Signs a client in to the service's one configured account and later tells whose access token a
 * request carries. A client registers, authorize binds its challenge and address to a code in
 * service.sign_in_codes, and issue_tokens trades that code, or later a refresh token, for a new
 * pair. Records in service.tokens stand under the hash of their token, where bearer_account and
 * log_out look them up.
 */
#include "stand_in/handlers.h"

#include "base/crypto.h"
#include "base/json_view.h"
#include "base/time.h"
#include "link/pkce.h"

namespace tavro::stand_in {

namespace {

constexpr std::size_t kTokenBytes = 32;
constexpr std::size_t kIdBytes = 12;
constexpr std::int64_t kAccessSeconds = 3600;

// The store sees only this hash, so the token's own text exists nowhere but in the answer that
// handed it out.
std::string key_of(std::string_view token) { return hex(sha256(token)); }

// A refresh record has no "expires" and so never ends by time. An access token issued at second
// 1000 names 4600 and is already over at 4600, since the comparison includes that second.
bool expired(JsonView token) {
    const auto expires = token.maybe_integer("expires");
    return expires && *expires <= unix_seconds();
}

void erase_tokens(Json& tokens, const std::function<bool(JsonView)>& ended) {
    // The next position must come from erase itself, because the erased iterator can't be advanced
    // any more.
    for (auto token = tokens.begin(); token != tokens.end();)
        token = ended(*token) ? tokens.erase(token) : std::next(token);
}

// All tokens that descend from one sign-in name it, so that a logout ends them together.
Json add_tokens(Json& tokens, const std::string& account, const std::string& sign_in) {
    // Access tokens that ran out unused are dropped whenever new ones are issued. Otherwise they
    // would stay until a logout of their own sign-in.
    erase_tokens(tokens, expired);
    const auto access = random_token(kTokenBytes), refresh = random_token(kTokenBytes);
    tokens[key_of(access)] = {
        {"kind", "access"}, {"account", account}, {"sign_in", sign_in}, {"expires", unix_seconds() + kAccessSeconds}};
    tokens[key_of(refresh)] = {{"kind", "refresh"}, {"account", account}, {"sign_in", sign_in}};
    return {
        {"access_token", access}, {"token_type", "Bearer"}, {"expires_in", kAccessSeconds}, {"refresh_token", refresh}};
}

// What a code is bound to besides its challenge.
Json code_grant(const std::string& client_id, const std::string& redirect_uri) {
    return {{"client_id", client_id}, {"redirect_uri", redirect_uri}};
}

Json exchange_code(const Call& call, Json& tokens) {
    // Redeeming takes the code out before the client and address are compared, so a mismatch there
    // also uses it up. The redirect_uri must be the same text that authorize was given, port
    // included.
    const auto grant = redeem_code(call, call.service.sign_in_codes);
    if (!grant || *grant != code_grant(call.field("client_id"), call.field("redirect_uri")))
        throw Refusal(400, "invalid_grant");
    // A fresh id starts a new sign-in here, while a refresh passes the old id on.
    return add_tokens(tokens, call.service.account, random_hex(kIdBytes));
}

Json exchange_refresh_token(const Call& call, Json& tokens) {
    const auto key = key_of(call.field("refresh_token"));
    // This is a copy, since the account and sign-in are still read from it after the record is
    // erased.
    const Json stored = member(tokens, key);
    const JsonView used = stored;
    // An access token sent as a refresh token finds its record but is refused by its kind.
    if (used.text("kind") != "refresh") throw Refusal(400, "invalid_grant");
    tokens.erase(key);
    return add_tokens(tokens, used.text("account"), used.text("sign_in"));
}

}  // namespace

std::string bearer_account(const Call& call) {
    const auto tokens = call.service.tokens.read();
    const JsonView token = member(tokens, key_of(call.bearer_token()));
    // The desktop's window tells by the missing text that this service does not know the sign-in.
    if (token.text("kind") != "access" || expired(token)) throw Refusal(401, "");
    return token.text("account");
}

net::Response register_client(Call& call) {
    const auto body = call.json();
    const JsonView client = body;
    const auto addresses = client.texts("redirect_uris");
    if (addresses.empty()) throw Refusal(400, "redirect_uris must name an address");
    // Called only for its refusal: one bad address rejects the whole registration before anything
    // is stored.
    for (const auto& address : addresses) loopback_address(address);
    const auto id = random_hex(kIdBytes);
    call.service.clients.change([&](Json& clients) { clients[id] = {{"client_name", client.text("client_name")}}; });
    return json_answer({{"client_id", id}}, 201);
}

// The redirect address is not compared with the registered one: a client listens on a new port for each sign-in.
net::Response authorize(Call& call) {
    const auto client_id = call.query("client_id"), challenge = call.query("code_challenge");
    // Even these errors go through redirect_back, which checks the address itself, so a
    // redirect_uri on another machine gets a 400 and no redirect.
    if (!call.service.clients.read().contains(client_id)) return redirect_back(call, "error", "unauthorized_client");
    if (call.query("response_type") != "code" || call.query("code_challenge_method") != "S256" || challenge.empty())
        return redirect_back(call, "error", "invalid_request");
    const auto grant = code_grant(client_id, call.query("redirect_uri"));
    return redirect_with_code(call, call.service.sign_in_codes, {challenge, grant});
}

net::Response issue_tokens(Call& call) {
    const auto type = call.field("grant_type");
    if (type != "authorization_code" && type != "refresh_token") throw Refusal(400, "unsupported_grant_type");
    const auto exchange = type == "refresh_token" ? exchange_refresh_token : exchange_code;
    Json answer;
    // The whole exchange runs inside one change, so that looking up the old token, erasing it and
    // adding the new pair work on the same state.
    call.service.tokens.change([&](Json& tokens) { answer = exchange(call, tokens); });
    return json_answer(answer);
}

net::Response describe_account(Call& call) { return json_answer({{"email", call.account}}); }

net::Response log_out(Call& call) {
    call.service.tokens.change([&](Json& tokens) {
        // The id is read before erasing, as the presented token's own record is among those that
        // go. After two refreshes, this ends the access tokens of all three issues and the last
        // refresh token.
        const auto sign_in = JsonView(tokens)[key_of(call.bearer_token())].text("sign_in");
        erase_tokens(tokens, [&](JsonView token) { return token.text("sign_in") == sign_in; });
    });
    return json_answer({{"ok", true}});
}

}  // namespace tavro::stand_in
