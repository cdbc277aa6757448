/*
 * Links a sign-in at a remote MCP server to the machine that began it, and serves the catalogue in
 * pages. An account first files the hash of its state. When the browser comes back with the state
 * itself, the hash finds the account, and the query travels down that account's relay connection.
 * The catalogue is read anew from the state folder and carries a tag, so that a client with the
 * same content gets no body.
 */
#include "stand_in/handlers.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/crypto.h"
#include "base/json_view.h"
#include "base/text.h"
#include "base/time.h"
#include "base/vendor.h"
#include "net/answers.h"

namespace tavro::stand_in {

namespace {

constexpr std::int64_t kUsualPage = 100, kLargestPage = 1000;

Json stored_catalog(const StandIn& service) {
    const auto file = service.folder.path() / "catalog.json";
    if (!std::filesystem::exists(file)) return Json::object();
    auto catalog = parse_json(read_file(file));
    if (!catalog || !catalog->is_object()) throw Error("catalog.json is no JSON object");
    return std::move(*catalog);
}

// An absent parameter takes the fallback. Text that is no integer turns into -1 and is refused
// with 400 together with real negative numbers.
std::int64_t query_count(const Call& call, std::string_view name, std::int64_t fallback) {
    const auto text = call.query(name);
    const auto count = text.empty() ? fallback : parse_integer(text).value_or(-1);
    if (count < 0) throw Refusal(400, fmt::format("{} is not valid", name));
    return count;
}

// A cursor is the number of servers before its page.
Json catalog_page(const Call& call, const Json& servers, const std::string& copy_date) {
    const auto count = static_cast<std::int64_t>(servers.size());
    // A cursor beyond the end is pulled back to the count and gives an empty page. This also keeps
    // the iterators below within the list.
    const auto first = std::min(query_count(call, "cursor", 0), count);
    // With 250 servers and no limit, cursor 100 gives servers 100 to 199 and the next cursor
    // "200", while cursor 200 ends at 250 and gives null. A limit of 0 counts as 1.
    const auto end =
        std::min(first + std::clamp<std::int64_t>(query_count(call, "limit", kUsualPage), 1, kLargestPage), count);
    return {{"servers", std::vector<Json>(servers.begin() + first, servers.begin() + end)},
            {"next_cursor", end < count ? Json(std::to_string(end)) : Json()},
            {"copy_date", copy_date}};
}

}  // namespace

net::Response remember_mcp_state(Call& call) {
    const Json body = call.json();
    const auto hash = JsonView(body).text("state_hash");
    // The length is checked on the decoded bytes, so text that is not hexadecimal fails as the
    // empty string does.
    if (unhex(hash).value_or("").size() != sizeof(Digest)) throw Refusal(400, "state_hash: 64 hexadecimal digits");
    // The code of another account's sign-in would otherwise go to the wrong machine.
    if (call.service.mcp_states.put(ascii_lower(hash), call.account) != call.account)
        throw Refusal(409, "state_hash is taken");
    return json_answer({{"ok", true}});
}

net::Response pass_on_mcp_callback(Call& call) {
    // Taking the entry uses it up: a second visit with the same state gets 400, even when the
    // first one could not reach the machine.
    const auto account = call.service.mcp_states.take(hex(sha256(call.query("state"))));
    if (!account)
        return net::plain_text(400, "This sign-in link is not valid any more. Go back to Tavro and start again.\n");
    // The query goes on as it was received, so the server at the other end reads the state and the
    // code itself.
    auto answer =
        call.service.relays.get(*account, "/oauth/mcp/callback?" + call.request.query, call.service.stop.token());
    if (!answer)
        return net::plain_text(502, "Tavro is not reachable on your machine. Go back to it and start again.\n");
    return std::move(*answer);
}

// The document must name the address under which it was fetched. A proxy in front of this program tells its scheme.
net::Response client_metadata(Call& call) {
    const auto base = call.own_address();
    return json_answer({{"client_id", base + call.request.path},
                        {"client_name", "Tavro"},
                        {"client_uri", vendor::kWebSite},
                        {"redirect_uris", {base + "/oauth/mcp/callback"}},
                        {"grant_types", {"authorization_code", "refresh_token"}},
                        {"response_types", {"code"}},
                        {"token_endpoint_auth_method", "none"}});
}

net::Response mcp_catalog(Call& call) {
    const Json stored = stored_catalog(call.service);
    const Json& servers = JsonView(stored).list("servers");
    const auto copy_date = JsonView(stored).maybe_text("copy_date").value_or(utc_text().substr(0, 10));
    // The tag covers the date and the whole list and not the page asked for, so a change to any
    // server renews the tag of every page.
    const auto tag = fmt::format("\"{}\"", hex(sha256(copy_date + json_text(servers))));
    const bool unchanged = call.request.headers.find("if-none-match") == tag;
    // An unchanged catalogue is answered before the cursor and limit are looked at.
    auto answer = unchanged ? net::status_only(304) : json_answer(catalog_page(call, servers, copy_date));
    answer.headers.add("etag", tag);
    return answer;
}

}  // namespace tavro::stand_in
