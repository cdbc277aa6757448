#include "hub/browser_calls.h"

#include "base/text.h"
#include "hub/sites.h"

namespace tavro {

namespace {

// Several people may be connected while nobody knows whose browser is meant.
const char* not_connected(const std::string& person) {
    return person.empty() ? "the browser is not connected: open Chrome with Tavro Companion, signed in to Tavro. If "
                            "several people have done so, one of them shares their session of the site (Use my session "
                            "in Tavro Companion)"
                          : "the browser is not connected: open Chrome with Tavro Companion, signed in to Tavro";
}

}  // namespace

std::string_view BrowserAnswer::classified() const {
    return classify_browser_answer(status, text_or_empty(content_type), body, text_or_empty(final_url));
}

BrowserAnswer browser_fetch(BrowserHub& hub, const std::string& person, const BrowserRequest& request,
                            const std::stop_token& cancel) {
    BrowserHub::Question question{
        .message = {{"t", "fetch"},
                    {"id", nullptr},
                    {"method", request.method},
                    {"url", request.url.text()},
                    {"headers", request.headers},
                    {"body", request.body},
                    {"mode", request.in_tab ? "tab" : "background"}},
        .limit = hub.limits.fetch,
        .not_connected = not_connected(person),
        .no_answer =
            "the browser did not answer in time (the person may have closed the tab or needs to solve a check on the "
            "site)"};
    const Json message = hub.ask(person, std::move(question), cancel);
    const JsonView reply = message;
    if (const auto error = reply.maybe_text("error"))
        throw BrowserFailure(
            std::string("the browser could not run the call: ").append(first_chars(request.mask(*error), 200)));
    return {.status = static_cast<int>(reply.count("status", 0, UINT16_MAX)),
            .body = reply.text("body"),
            .content_type = reply.json("ctype"),
            .final_url = reply.json("final_url")};
}

Json browser_run(BrowserHub& hub, const std::string& person, const PageCode& page, const std::stop_token& cancel) {
    BrowserHub::Question question{
        .message = {{"t", "run"},
                    {"id", nullptr},
                    {"code", page.code},
                    {"base_url", page.base_url},
                    {"headers", page.headers},
                    {"params", nullptr},
                    {"max_calls", page.max_calls}},
        .limit = page.limit,
        .not_connected = not_connected(person),
        .no_answer =
            "the page did not answer in time (the tab was closed, or Chrome needs 'Allow user scripts' for Tavro "
            "Companion)"};
    return hub.ask(person, std::move(question), cancel);
}

}  // namespace tavro
