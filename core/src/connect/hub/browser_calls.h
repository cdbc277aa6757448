#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <stop_token>
#include <string>
#include <string_view>

#include "hub/browser_hub.h"
#include "net/url.h"

// Work that a person's browser does for the server. Both calls block, go to the only connected browser when the person
// is empty, and fail with a BrowserFailure when no answer comes.
namespace tavro {

struct BrowserRequest {
    std::string_view method;
    net::Url url;
    Json headers, body;
    bool in_tab;  // in a tab of the site; else in the extension's background
    // Removes secrets from the browser's error, which is cut afterwards.
    std::function<std::string(std::string_view)> mask;
};

// Nothing in it is masked.
struct BrowserAnswer {
    int status = 0;  // 0: the site did not answer
    std::string body;
    Json content_type, final_url;  // texts, unless the companion sent something else

    std::string_view classified() const;
};

// One HTTP request with the browser's own cookies.
BrowserAnswer browser_fetch(BrowserHub& hub, const std::string& person, const BrowserRequest& request,
                            const std::stop_token& cancel);

struct PageCode {
    std::string code, base_url;
    Json headers;
    std::uint64_t max_calls;
    std::chrono::milliseconds limit;  // until the browser must have answered
};

// Runs a stream's code in a tab of the site. Gives the reply as it came, with `records`, `calls`, `statuses` and, when
// the code failed, `error`.
Json browser_run(BrowserHub& hub, const std::string& person, const PageCode& page, const std::stop_token& cancel);

}  // namespace tavro
