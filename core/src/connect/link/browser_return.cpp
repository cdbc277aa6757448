#include "link/browser_return.h"

#include <fmt/format.h>

#include "base/cancel.h"
#include "base/error.h"
#include "net/answers.h"
#include "net/url.h"

namespace tavro {

namespace {

constexpr std::size_t kVerifierBytes = 36;
constexpr std::size_t kStateBytes = 12;
constexpr std::size_t kMostWaitingTabs = 8;
constexpr std::string_view kCallbackPath = "/callback";

// Of two fields of one name the later counts.
std::optional<std::string> field_of(const std::string& query, std::string_view wanted) {
    std::optional<std::string> found;
    for (auto& [name, value] : net::form_decode(query))
        if (name == wanted) found = std::move(value);
    return found;
}

}  // namespace

BrowserReturn::BrowserReturn(const ResultPage& refused)
    : pkce_(make_pkce(kVerifierBytes)),
      state_(random_token(kStateBytes)),
      refused_(oauth_result_response(refused)),
      pool_(kMostWaitingTabs) {
    const net::Server::Options options{.threads = 1, .idle_timeout = std::chrono::seconds(5), .head_limit = 8192};
    try {
        listener_.emplace(options, pool_, [this](const net::Request& head) { return plan(head); });
    } catch (const Error&) {
        throw Error("no free local port");
    }
}

BrowserReturn::~BrowserReturn() {
    conclude(refused_);
    listener_->stop();
}

std::string BrowserReturn::redirect_uri() const {
    return fmt::format("http://127.0.0.1:{}{}", listener_->port(), kCallbackPath);
}

std::optional<BrowserReturn::Arrival> BrowserReturn::wait(std::chrono::milliseconds patience,
                                                          const std::stop_token& cancel) {
    std::unique_lock lock(mutex_);
    if (!changed_.wait_until(lock, cancel, deadline_after(patience), [&] { return query_.has_value(); }))
        return std::nullopt;
    return Arrival{field_of(*query_, "code")};
}

net::Plan BrowserReturn::plan(const net::Request& head) {
    if (!head.path.starts_with(kCallbackPath))
        return {.body_limit = 0, .in_place = true, .handle = [](const net::Request&) { return net::status_only(404); }};
    return {.body_limit = 0, .handle = [this](const net::Request& request) { return receive(request.query); }};
}

net::Response BrowserReturn::receive(const std::string& query) {
    // Any program and any page can send a request here, and must not end the person's sign-in.
    if (field_of(query, "state") != state_) return refused_;
    std::unique_lock lock(mutex_);
    if (!query_) query_ = query;
    // A tab that is reloaded sends the same query again, and shares the outcome.
    if (query != *query_) return refused_;
    changed_.notify_all();
    changed_.wait(lock, [&] { return outcome_.has_value(); });
    return *outcome_;
}

void BrowserReturn::conclude(const net::Response& page) {
    const std::lock_guard lock(mutex_);
    if (!outcome_) outcome_ = page;
    changed_.notify_all();
}

}  // namespace tavro
