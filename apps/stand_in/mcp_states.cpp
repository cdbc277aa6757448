/*
 * Keeps which account announced a state's hash, and gives that account out once when the browser
 * returns. Both calls sweep out expired entries first, so whatever they then find is still valid.
 */
#include "stand_in/mcp_states.h"

namespace tavro::stand_in {

namespace {

constexpr auto kLifetime = std::chrono::minutes(10);

}  // namespace

bool McpStates::remember(const std::string& state_hash, const std::string& account) {
    const std::lock_guard lock(mutex_);
    forget_expired();
    // insert leaves an existing entry alone: the same account may announce a hash again, but the
    // first deadline stays.
    const auto [entry, added] = states_.insert({state_hash, {account, deadline_after(kLifetime)}});
    return added || entry->second.account == account;
}

std::optional<std::string> McpStates::take_account(const std::string& state_hash) {
    const std::lock_guard lock(mutex_);
    forget_expired();
    const auto entry = states_.extract(state_hash);
    return entry ? std::optional(entry.mapped().account) : std::nullopt;
}

// The caller must hold mutex_, which can't be locked a second time here.
void McpStates::forget_expired() {
    const auto now = std::chrono::steady_clock::now();
    std::erase_if(states_, [&](const auto& entry) { return entry.second.expires < now; });
}

}  // namespace tavro::stand_in
