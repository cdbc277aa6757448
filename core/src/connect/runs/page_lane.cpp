#include "runs/page_lane.h"

#include <climits>

#include "base/text.h"
#include "hub/browser_calls.h"
#include "runs/run_limits.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestError = 400;

sandbox::Outcome read_outcome(JsonView reply, const SecretMask& mask, unsigned call_budget) {
    sandbox::Outcome outcome;
    for (Json record : reply.list("records")) {
        // The page can read the session's cookies.
        mask.mask_json(record);
        outcome.records.push_back(json_text(record));
    }
    outcome.calls = static_cast<unsigned>(reply.count("calls", 0, UINT_MAX));
    for (const auto& [name, count] : reply.object("statuses").items()) {
        const auto status = parse_integer(name).value_or(-1);
        if (status >= 0 && status <= UINT16_MAX && count.is_number_unsigned())
            outcome.statuses[static_cast<int>(status)] = count.get<unsigned>();
    }
    if (const auto error = reply.maybe_text("error"))
        outcome.error = std::string("code error: ").append(first_chars(mask.masked(*error), kLongestError));
    // A reply does not say whether the budget stopped the code, and a complete run marks every unseen row deleted.
    outcome.complete = !outcome.error && outcome.calls < call_budget;
    return outcome;
}

}  // namespace

sandbox::Outcome run_in_page(ProviderCallContext& context, const std::string& code, unsigned call_budget) {
    const auto& spec = context.snapshot.spec();
    const PageCode page{code, spec.base_url.value_or(""), *spec.client_headers, call_budget, kTimeInPage};
    try {
        const Json reply = browser_run(context.providers.connectors.hub,
                                       secret_value(context.snapshot.secrets, kOwnerEntry), page, context.cancel);
        return read_outcome(reply, *context.mask(), call_budget);
    } catch (const Error& error) {
        return {.complete = false, .error = error.what()};
    }
}

}  // namespace tavro
