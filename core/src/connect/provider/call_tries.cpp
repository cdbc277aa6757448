#include "provider/call_tries.h"

#include "provider/requests.h"

namespace tavro {

namespace {

constexpr std::uint64_t kLongestRetryAfter = 60;

// What a 501, or one of the rarer statuses beyond 504, speaks of lasts longer than a call can wait.
bool may_pass_soon(int status) { return speaks_of_this_moment(status) && status != 501 && status <= 504; }

}  // namespace

void await_turn_at_provider(ProviderCallContext& context) {
    const auto per_minute = context.snapshot.spec().rate_limit.per_minute;
    if (!context.providers.pacing.net_pace(context.net_key, context.person, per_minute, context.cancel, context.sender))
        throw Error("cancelled");
}

bool CallTries::may_retry() const { return !context_.write && retries_ + 1 < context_.providers.settings.attempts; }

bool CallTries::may_retry(int status, const RateLimitHeaders& announced) const {
    return may_retry() && may_pass_soon(status) && announced.retry_after_s.value_or(0) <= kLongestRetryAfter;
}

void CallTries::back_off(std::optional<std::uint64_t> retry_after_s) {
    const auto delay = net_backoff_ms(context_.providers.settings.first_delay, retries_++, retry_after_s);
    context_.providers.pacing.net_count_retry(context_.net_key, delay);
    if (!sleep_for(context_.cancel, delay)) throw Error("cancelled");
}

}  // namespace tavro
