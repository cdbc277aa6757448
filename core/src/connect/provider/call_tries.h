#pragma once

#include <cstdint>
#include <optional>

#include "provider/call_context.h"

// How a connection's requests take their turns at the provider, and when one is sent again. It holds for web APIs and
// for remote MCP servers.
namespace tavro {

// Waits until the connection may send another request. Throws the Error "cancelled".
void await_turn_at_provider(ProviderCallContext& context);

// The tries of one call.
class CallTries {
  public:
    explicit CallTries(ProviderCallContext& context) : context_(context) {}

    // Whether another try is left. A write has only one.
    bool may_retry() const;
    // Whether another one may succeed, and soon enough, where the provider answered like this.
    bool may_retry(int status, const RateLimitHeaders& announced) const;
    // Waits before the next try, at least as long as the provider asked for. Throws the Error "cancelled".
    void back_off(std::optional<std::uint64_t> retry_after_s);

    int retries() const { return retries_; }

  private:
    ProviderCallContext& context_;
    int retries_ = 0;
};

}  // namespace tavro
