#include "runs/page_lane.h"

#include <climits>

#include "base/text.h"
#include "hub/browser_calls.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestError = 400;

// The page can read the session's cookies. Each text is masked by itself, so that the record stays JSON.
Json masked_texts(Json value, const SecretMask& mask) {
    if (value.is_string()) return mask.masked(value.get_ref<const std::string&>());
    if (value.is_structured())
        for (auto& item : value) item = masked_texts(std::move(item), mask);
    return value;
}

sandbox::Outcome read_outcome(JsonView reply, const SecretMask& mask) {
    sandbox::Outcome outcome;
    for (const auto& record : reply.list("records")) outcome.records.push_back(json_text(masked_texts(record, mask)));
    outcome.calls = static_cast<unsigned>(reply.count("calls", 0, UINT_MAX));
    for (const auto& [name, count] : reply.object("statuses").items()) {
        const auto status = parse_integer(name).value_or(-1);
        if (status >= 0 && status <= UINT16_MAX && count.is_number_unsigned())
            outcome.statuses[static_cast<int>(status)] = count.get<unsigned>();
    }
    if (const auto error = reply.maybe_text("error")) {
        outcome.error = std::string("code error: ").append(first_chars(mask.masked(*error), kLongestError));
        outcome.complete = false;
    }
    return outcome;
}

}  // namespace

sandbox::Outcome run_in_page(ProviderCallContext& context, const std::string& code, unsigned call_budget) {
    const auto spec = context.snapshot.spec();
    const PageCode page{code, spec.text("base_url"), spec.object("client_headers"), call_budget};
    try {
        const Json reply = browser_run(context.providers.connectors.hub,
                                       secret_value(context.snapshot.secrets, kOwnerEntry), page, context.cancel);
        return read_outcome(reply, *context.mask());
    } catch (const Error& error) {
        return {.complete = false, .error = error.what()};
    }
}

}  // namespace tavro
