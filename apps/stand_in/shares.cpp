/*
 * Keeps one share per account and slug, and gives it out in two steps. The browser first gets a
 * code tied to a challenge, and the program that redeems this code then receives the share. A
 * signed-in caller can store a share, delete it or ask whether it exists, but none of those
 * answers contains it.
 */
#include "stand_in/handlers.h"

#include "base/json_view.h"

namespace tavro::stand_in {

namespace {

std::optional<std::string> stored_share(const StandIn& service, std::string_view account, std::string_view slug) {
    const auto shares = service.shares.read();
    return JsonView(shares)[account].maybe_text(slug);
}

}  // namespace

net::Response put_share(Call& call) {
    const auto share = text_or_empty(member(call.json(), "share"));
    if (share.empty()) throw Refusal(400, "put needs a share");
    call.service.shares.change([&](Json& shares) { shares[call.account][call.path[0]] = share; });
    return json_answer({{"ok", true}});
}

net::Response share_exists(Call& call) {
    return json_answer({{"exists", stored_share(call.service, call.account, call.path[0]).has_value()}});
}

net::Response delete_share(Call& call) {
    call.service.shares.change([&](Json& shares) {
        // Looking up an unknown account with [] would insert an entry for it. Deleting a share
        // that is not there still answers ok.
        if (shares.contains(call.account)) shares[call.account].erase(call.path[0]);
    });
    return json_answer({{"ok", true}});
}

net::Response begin_unlock(Call& call) {
    auto& service = call.service;
    const auto slug = call.query("slug"), challenge = call.query("challenge");
    if (challenge.empty()) return redirect_back(call, "error", "invalid_request");
    // This route takes no token, so the account is the one that every browser is signed in as.
    if (!stored_share(service, service.account, slug)) return redirect_back(call, "error", "access_denied");
    return redirect_with_code(call, service.unlock_codes, {challenge, slug});
}

net::Response release_share(Call& call) {
    auto& service = call.service;
    const auto slug = redeem_code(call, service.unlock_codes);
    // The code holds only the slug. The share is read now, so one deleted since the unlock began
    // gives invalid_grant.
    const auto share = slug ? stored_share(service, service.account, text_or_empty(*slug)) : std::nullopt;
    if (!share) throw Refusal(400, "invalid_grant");
    return json_answer({{"share", *share}});
}

}  // namespace tavro::stand_in
