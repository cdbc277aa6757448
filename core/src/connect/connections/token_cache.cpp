#include "connections/token_cache.h"

#include <algorithm>

#include "base/error.h"

namespace tavro {

namespace {

constexpr std::chrono::seconds kGraceAtStop{2};

}  // namespace

TokenCache::~TokenCache() {
    {
        Lock lock(mutex_);
        ended_.wait_for(lock, kGraceAtStop, [&] {
            return std::ranges::all_of(entries_, [](const auto& entry) { return !entry.second.running; });
        });
    }
    cut_.raise();
    threads_.stop();
}

AccessToken TokenCache::token(const SignIn& sign_in, std::optional<std::string_view> refused,
                              const std::stop_token& cancel) {
    Lock lock(mutex_);
    Entry& entry = entries_[sign_in.key];
    // It must not be sent again when the request for a new one fails.
    if (entry.token && entry.token->value == refused) entry.token.reset();
    while (true) {
        if (entry.basis == sign_in.basis && has_good_token(entry)) return *entry.token;
        if (!entry.running) return *result_of(lock, start(sign_in.key, sign_in.basis, sign_in.request, cancel), cancel);
        if (entry.running->basis == sign_in.basis && !entry.running->discarded)
            return *result_of(lock, entry.running, cancel);
        await_end(lock, entry.running, cancel);
    }
}

AccessToken TokenCache::renew(const SignIn& sign_in, const std::stop_token& cancel) {
    Lock lock(mutex_);
    await_turn(lock, sign_in.key, cancel);
    return *result_of(lock, start(sign_in.key, sign_in.basis, sign_in.request, cancel), cancel);
}

void TokenCache::end_sign_in(const ConnectionKey& key, std::function<void(std::stop_token)> end,
                             const std::stop_token& cancel) {
    Lock lock(mutex_);
    await_turn(lock, key, cancel);
    const auto work = [end = std::move(end)](std::stop_token cut) -> std::optional<AccessToken> {
        end(std::move(cut));
        return std::nullopt;
    };
    result_of(lock, start(key, std::nullopt, work, cancel), cancel);
}

std::optional<AccessToken> TokenCache::cached(const ConnectionKey& key) {
    const Lock lock(mutex_);
    return entries_[key].token;
}

bool TokenCache::has_good_token(const ConnectionKey& key) {
    const Lock lock(mutex_);
    return has_good_token(entries_[key]);
}

// A token also ends while the machine sleeps. The steady clock stands still then, and the other one gets ahead of it.
// (Tokens.EndWhileTheMachineSleeps)
bool TokenCache::has_good_token(const Entry& entry) const {
    const auto slept = std::max(lead_of_clock() - entry.lead, std::chrono::nanoseconds(0));
    return entry.token && std::chrono::steady_clock::now() + slept < entry.token->usable_until;
}

std::chrono::nanoseconds TokenCache::lead_of_clock() const {
    return clock_().time_since_epoch() - std::chrono::steady_clock::now().time_since_epoch();
}

// An entry is emptied and never erased, because waiting callers refer to it.
void TokenCache::Entry::forget() {
    token.reset();
    if (running) running->discarded = true;
}

void TokenCache::forget(const ConnectionKey& key) {
    const Lock lock(mutex_);
    entries_[key].forget();
}

void TokenCache::forget_connector(std::string_view workspace, std::string_view connector) {
    const Lock lock(mutex_);
    for (auto& [key, entry] : entries_)
        if (key.workspace == workspace && key.connector == connector) entry.forget();
}

void TokenCache::forget_unsure(const ConnectionKey& key) {
    const Lock lock(mutex_);
    auto& token = entries_[key].token;
    if (token && !token->end_known) token.reset();
}

void TokenCache::forget_refused(const ConnectionKey& key, std::string_view refused) {
    const Lock lock(mutex_);
    auto& token = entries_[key].token;
    if (token && token->value == refused) token.reset();
}

// The caller holds the lock.
std::shared_ptr<TokenCache::Request> TokenCache::start(const ConnectionKey& key, std::optional<Digest> basis, Work work,
                                                       const std::stop_token& cancel) {
    auto request = std::make_shared<Request>(Request{.basis = basis});
    const auto job = [this, key, work = std::move(work), request] { run(key, work, *request); };
    if (cancel.stop_requested() || !threads_.post(job)) throw Error("cancelled");
    entries_[key].running = request;
    return request;
}

void TokenCache::run(const ConnectionKey& key, const Work& work, Request& request) {
    try {
        request.token = work(cut_.token());
    } catch (...) {
        request.failure = std::current_exception();
    }
    const Lock lock(mutex_);
    Entry& entry = entries_[key];
    if (!request.failure && !request.discarded) {
        entry.token = request.token;
        entry.lead = lead_of_clock();
        entry.basis = request.basis;
    }
    entry.running = nullptr;
    request.ended = true;
    ended_.notify_all();
}

void TokenCache::await_end(Lock& lock, std::shared_ptr<Request> request, const std::stop_token& cancel) {
    if (!ended_.wait(lock, cancel, [&] { return request->ended; })) throw Error("cancelled");
}

void TokenCache::await_turn(Lock& lock, const ConnectionKey& key, const std::stop_token& cancel) {
    const Entry& entry = entries_[key];
    while (entry.running) await_end(lock, entry.running, cancel);
}

std::optional<AccessToken> TokenCache::result_of(Lock& lock, std::shared_ptr<Request> request,
                                                 const std::stop_token& cancel) {
    await_end(lock, request, cancel);
    if (request->failure) std::rethrow_exception(request->failure);
    return request->token;
}

}  // namespace tavro
