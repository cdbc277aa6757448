#pragma once

#include <map>
#include <stop_token>
#include <string>
#include <string_view>

#include "connections/failures.h"
#include "link/token_client.h"
#include "net/url.h"
#include "provider/call_context.h"

// Single requests to a provider: one try of at most 20 seconds, to public addresses only. Every status is an answer and
// no redirect is followed. A request without a whole answer is a TemporaryFailure; a cancelled one and a refused
// address are plain Errors. No error text holds a secret.
namespace tavro {

struct ProviderResponse {
    int status = 0;
    // The texts and numbers are masked. A header with other bytes than visible ASCII counts as empty.
    std::string content_type;
    std::string link;
    std::string location;  // of a redirect only
    std::string text;      // as valid UTF-8
    RateLimitHeaders announced;
    // The whole numbers among the other headers. One may tell how long the list is of which this is a part.
    std::map<std::string, std::int64_t> numbers;
};

// Whether a service has not judged what it was sent: 408, 425, 429 and 5xx.
bool speaks_of_this_moment(int status);

// Waits until the connection may send another request. Throws the Error "cancelled".
void await_turn_at_provider(ProviderCallContext& context);

// The tries of one call, to a web API or to a remote MCP server.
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

bool says_json(std::string_view content_type, std::string_view text);

// The `text` of a response with this body. Refuses one of more than 8,000,000 bytes: a part of it would pass for all
// that the service has.
std::string shown_body(ProviderCallContext& context, int status, std::string_view content_type, std::string_view body);

// The body is a JSON text: "null", and any with GET, is not sent. Fails with "request failed: .." or
// "response unreadable: ..".
ProviderResponse provider_request(ProviderCallContext& context, std::string_view method, const net::Url& url,
                                  net::Headers headers, std::string_view body);

// Posts a login or a request for a token, which `what` names in the text of a failure. It ends with `cut` in place of
// the context's token, because it goes on when its caller is cancelled.
SignInAnswer sign_in_request(ProviderCallContext& context, std::string_view what, const std::string& url,
                             const net::Headers& headers, bool as_form, std::string body, std::stop_token cut);

// Without those that the HTTP client sets itself.
net::Headers definable_headers(const net::Headers& headers);

// A part of a request that a script wrote as JSON text. Refuses one that nests too deeply to be read.
Json request_part(std::string_view name, std::string_view text);

// The members of an object as form fields: a text as it is, null not at all, anything else as compact JSON.
net::FormFields form_fields(const Json& object);

}  // namespace tavro
