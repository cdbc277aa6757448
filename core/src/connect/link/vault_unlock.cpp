#include "link/vault_unlock.h"

#include <fmt/format.h>

#include "link/account_service.h"
#include "link/browser_return.h"

namespace tavro {

namespace {

constexpr auto kReleaseTimeout = std::chrono::seconds(20);

constexpr ResultPage kUnlocked{.ok = true,
                               .title = "Unlocked",
                               .message = "Your Tavro data is opening. You can go back to the app.",
                               .close = true};
constexpr ResultPage kNotUnlocked{
    .title = "Not unlocked",
    .message = "This account does not hold the key to this data. Try again with the account you protected it with."};
constexpr ResultPage kServiceFailed{
    .title = "Not unlocked",
    .message =
        "Tavro’s online service could not hand over the key to your data. Your account is not the reason. Wait a "
        "few minutes."};

struct Release {
    UnlockOutcome outcome;
    const ResultPage& page;
};

Release release_share(const AccountService& service, const std::string& code, const std::string& verifier) {
    const auto answer = service.send(
        {.method = "POST", .path = "/vault/release", .form = {{"code", code}, {"code_verifier", verifier}}});
    if (!answer) return {{UnlockOutcome::unanswered, kServiceUnreachable}, kServiceFailed};
    if (answer->status / 100 != 2) {
        const auto status = answer->status >= 500 ? UnlockOutcome::unanswered : UnlockOutcome::refused;
        return {{status, fmt::format("the Tavro service refused the unlock (HTTP {})", answer->status)},
                answer->status / 100 == 4 ? kNotUnlocked : kServiceFailed};
    }
    auto share = text_or_empty(member(answer->body, "share"));
    if (share.size() != UnlockOutcome::kShareLength)
        return {{UnlockOutcome::refused, "the Tavro service answered with an unreadable share"}, kServiceFailed};
    return {{UnlockOutcome::unlocked, std::move(share)}, kUnlocked};
}

UnlockOutcome unlock_in_browser(const AccountService& service, const OpenCommand& open, const std::string& slug,
                                const LeftToPerson& left, std::chrono::milliseconds patience) {
    BrowserReturn browser(kNotUnlocked);
    const BrowserPage page(service.page("/vault/unlock", {{"slug", slug},
                                                          {"challenge", browser.pkce().challenge},
                                                          {"redirect_uri", browser.redirect_uri()},
                                                          {"state", browser.state()}}));
    // No browser comes back from a service that is away, and the person would wait for it in vain.
    if (!service.send({.path = "/"})) return {UnlockOutcome::unanswered, kServiceUnreachable};
    open.show(page, left);
    const auto arrival = browser.wait(patience);
    if (!arrival) return {UnlockOutcome::unanswered, UnlockOutcome::kNotFinished};
    if (!arrival->code) throw Error("this account does not hold the key to this data");
    auto release = release_share(service, *arrival->code, browser.pkce().verifier);
    browser.show(release.page);
    return std::move(release.outcome);
}

}  // namespace

UnlockOutcome vault_unlock(const std::string& account_service, const OpenCommand& open, const std::string& slug,
                           const LeftToPerson& left, std::chrono::milliseconds patience) {
    try {
        net::HttpClient http;
        return unlock_in_browser({http, account_service, kReleaseTimeout}, open, slug, left, patience);
    } catch (const Error& error) {
        return {UnlockOutcome::refused, error.what()};
    }
}

}  // namespace tavro
