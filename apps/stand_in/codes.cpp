/*
 * Issues random codes that stand for a grant, and gives the grant back to whoever shows the
 * matching verifier. Both methods work on one map under its mutex. redeem takes the entry out
 * before it checks anything, so a second try finds nothing whatever the first one gave.
 */
#include "stand_in/codes.h"

#include "link/pkce.h"

namespace tavro::stand_in {

namespace {

constexpr auto kLifetime = std::chrono::minutes(10);
constexpr std::size_t kCodeBytes = 24;

}  // namespace

std::string OneTimeCodes::issue(std::string challenge, Json grant) {
    const auto now = std::chrono::steady_clock::now();
    auto code = random_token(kCodeBytes);
    const std::lock_guard lock(mutex_);
    // Codes that nobody redeems are cleared only here.
    std::erase_if(issued_, [&](const auto& entry) { return entry.second.expires < now; });
    issued_[code] = {std::move(challenge), std::move(grant), now + kLifetime};
    return code;
}

std::optional<Json> OneTimeCodes::redeem(const std::string& code, std::string_view verifier) {
    const std::lock_guard lock(mutex_);
    const auto entry = issued_.extract(code);
    if (!entry) return std::nullopt;
    auto& issued = entry.mapped();
    if (issued.expires < std::chrono::steady_clock::now() || issued.challenge != pkce_challenge(verifier))
        return std::nullopt;
    return std::move(issued.grant);
}

}  // namespace tavro::stand_in
