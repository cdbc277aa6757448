#include "link/vendor_account.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include "base/json_view.h"
#include "base/time.h"
#include "link/browser.h"
#include "link/browser_return.h"
#include "link/token_answer.h"

namespace tavro {

namespace {

constexpr double kRefreshMarginSeconds = 60;

constexpr ResultPage kSignedIn{
    .ok = true, .title = "You're signed in", .message = "Your Google account is connected to Tavro.", .close = true};
constexpr ResultPage kSignInRefused{.title = "Sign-in refused",
                                    .message = "This account is not allowed. Try again with another account."};

double unix_now_secs() { return std::max(0.0, std::chrono::duration<double>(Clock::now().time_since_epoch()).count()); }

std::string refresh_token_of(const Json& stored) { return JsonView(stored).text("refresh"); }

// Absent when the token must be refreshed; empty when nobody is signed in.
std::optional<std::string> lasting_token(const Json& stored, std::string_view refused) {
    const JsonView link = stored;
    if (refresh_token_of(stored).empty()) return "";
    const bool lasts = link.maybe_number("access_exp").value_or(0) > unix_now_secs() + kRefreshMarginSeconds;
    const auto token = link.maybe_text("access");
    return lasts && token != refused ? token : std::nullopt;
}

// The members of the link file that an answer of /oauth/token sets; absent when it grants no access.
std::optional<Json> granted_tokens(const ServiceAnswer& answer) {
    const auto tokens = read_token_answer(answer.body);
    if (answer.status != 200 || tokens.access_token.empty()) return std::nullopt;
    Json members = {{"access", tokens.access_token}, {"access_exp", unix_now_secs() + tokens.lifetime.count()}};
    if (!tokens.refresh_token.empty()) members["refresh"] = tokens.refresh_token;
    return members;
}

void forget_sign_in(Json& stored) {
    stored = Json{{"client_id", member(stored, "client_id")}, {"client_base", member(stored, "client_base")}};
}

ServiceAnswer answer_or_fail(const AccountService& service, const ServiceRequest& request) {
    auto answer = service.send(request);
    if (!answer) throw Error(kServiceUnreachable);
    return std::move(*answer);
}

}  // namespace

std::optional<Json> VendorAccount::signed_in_as() const {
    const auto stored = file_.read();
    if (refresh_token_of(stored).empty()) return std::nullopt;
    return std::make_optional<Json>(member(stored, "email"));
}

std::string VendorAccount::access_token(std::string_view refused) {
    file_.write_kept();
    if (const auto token = lasting_token(file_.read(), refused)) return *token;
    const std::lock_guard lock(refreshing_);
    const auto stored = file_.read();
    if (const auto token = lasting_token(stored, refused)) return *token;
    if (auto token = refresh(refresh_token_of(stored)); !token.empty()) return token;
    // The person may have signed in anew while the refresh was under way.
    return lasting_token(file_.read(), refused).value_or("");
}

std::optional<AccountAccess> VendorAccount::access(std::string_view refused) {
    // The flag is taken first: a token that was read before a change never outlives it.
    std::unique_lock lock(switching_);
    AccountAccess access{.signed_in = sign_in_->token()};
    lock.unlock();
    access.token = access_token(refused);
    if (!signed_in_as()) return std::nullopt;
    return access;
}

std::optional<ServiceAnswer> VendorAccount::send(ServiceRequest& request) {
    auto answer = send_with_token(request);
    if (request.token.empty() && !signed_in_as()) throw NotSignedIn();
    return answer;
}

std::optional<ServiceAnswer> VendorAccount::send_with_token(ServiceRequest& request) {
    request.token = access_token();
    if (request.token.empty()) return std::nullopt;
    auto answer = service_.send(request);
    if (!answer || answer->status != 401) return answer;
    const auto renewed = access_token(request.token);
    if (renewed.empty()) return answer;
    request.token = renewed;
    return service_.send(request);
}

void VendorAccount::keep_workspaces(const std::string& token, const Json& list) {
    file_.change_or_keep([&](Json& stored) {
        // The answer may come after a logout or a new sign-in.
        if (member(stored, "access") == token) stored["workspaces"] = list;
    });
}

void VendorAccount::end_sign_in() {
    const std::lock_guard lock(switching_);
    sign_in_->raise();
    sign_in_.emplace();
}

std::string VendorAccount::refresh(const std::string& refresh_token) {
    const auto answer = service_.send({.method = "POST",
                                       .path = "/oauth/token",
                                       .form = {{"grant_type", "refresh_token"}, {"refresh_token", refresh_token}}});
    if (!answer) return {};
    const auto granted = granted_tokens(*answer);
    std::string access_token;
    bool signed_out = false;
    file_.change_or_keep([&](Json& stored) {
        // After a logout or a new sign-in, the answer is about a sign-in that is no longer ours.
        if (refresh_token_of(stored) != refresh_token) return;
        signed_out = answer->status == 400 || answer->status == 401;
        if (signed_out) forget_sign_in(stored);
        if (!granted) return;
        stored.update(*granted);
        access_token = stored["access"];
    });
    if (signed_out) end_sign_in();
    return access_token;
}

void VendorAccount::sign_in(std::chrono::milliseconds patience, const std::stop_token& cancel,
                            const LeftToPerson& left) {
    BrowserReturn browser(kSignInRefused);
    const auto redirect_uri = browser.redirect_uri();
    const auto client_id = take_registration(redirect_uri);
    const BrowserPage page(service_.page("/oauth/authorize", {{"response_type", "code"},
                                                              {"client_id", client_id},
                                                              {"redirect_uri", redirect_uri},
                                                              {"state", browser.state()},
                                                              {"code_challenge", browser.pkce().challenge},
                                                              {"code_challenge_method", "S256"}}));
    open_.show(page, left);
    const auto arrival = browser.wait(patience, cancel);
    if (!arrival) throw Error("sign-in not completed after 3 minutes");
    if (!arrival->code) throw Error("sign-in refused: this account is not allowed");
    store_account(answer_or_fail(service_, {.method = "POST",
                                            .path = "/oauth/token",
                                            .form = {{"grant_type", "authorization_code"},
                                                     {"code", *arrival->code},
                                                     {"redirect_uri", redirect_uri},
                                                     {"client_id", client_id},
                                                     {"code_verifier", browser.pkce().verifier}}}),
                  client_id);
    browser.show(kSignedIn);
}

// Only a sign-in that succeeds puts the registration back. A service that has lost it refuses it on a page of its own
// or in the browser's return, and would do so each time.
std::string VendorAccount::take_registration(const std::string& redirect_uri) {
    const auto stored = file_.read();
    const auto known = JsonView(stored).maybe_text("client_id");
    if (known) save_for_sign_in({{"client_id", nullptr}, {"client_base", nullptr}});
    if (known && member(stored, "client_base") == service_.address()) return *known;

    const Json client = {{"redirect_uris", Json::array({redirect_uri})}, {"client_name", "Tavro (Mac)"}};
    const auto answer = answer_or_fail(service_, {.method = "POST", .path = "/register", .json = client});
    const auto client_id = JsonView(answer.body).maybe_text("client_id");
    if (!client_id) throw Error("the Tavro service refused to register this app");
    return *client_id;
}

void VendorAccount::store_account(const ServiceAnswer& tokens, const std::string& client_id) {
    auto members = granted_tokens(tokens);
    if (!members || refresh_token_of(*members).empty()) throw Error("the Tavro service refused the sign-in");
    const auto account = answer_or_fail(service_, {.path = "/me", .token = members->at("access")});
    members->update({{"email", member(account.body, "email")},
                     {"client_id", client_id},
                     {"client_base", service_.address()},
                     {"workspaces", nullptr}});
    save_for_sign_in(*members);
    end_sign_in();
}

void VendorAccount::save_for_sign_in(const Json& members) {
    try {
        file_.change([&](Json& stored) { stored.update(members); });
    } catch (const Error& error) {
        throw Error(fmt::format("the sign-in could not be saved: {}", error.what()));
    }
}

void VendorAccount::log_out() {
    ServiceRequest farewell{.method = "POST", .path = "/logout"};
    send_with_token(farewell);
    try {
        file_.change(forget_sign_in);
    } catch (const Error& error) {
        spdlog::warn("the link file is removed, because the logout could not be written to it: {}", error.what());
        file_.remove();
    }
    end_sign_in();
}

}  // namespace tavro
