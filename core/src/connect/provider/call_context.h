#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <stop_token>
#include <string>
#include <string_view>

#include "connections/connection_snapshot.h"
#include "provider/providers.h"
#include "provider/secret_mask.h"
#include "store/store.h"

namespace tavro {

// Makes the calls of a context those of a write handler: they may write, and none is repeated after a failure.
struct WriteContext {
    std::optional<std::string> idempotency_header;
    std::string idempotency_key;
    // Given in a dry run: every call is recorded instead of sent, and gets this answer.
    std::optional<Json> dry_answer = {};
    // Throws where a person has decided meanwhile that the change shall not go out. It is called right before each
    // request that may change something, since reading the record and waiting for a turn can take minutes.
    std::function<void()> require_approval = {};

    // By which the provider knows a repeated write; it replaces a header of its name.
    void set_headers(net::Headers& headers) const {
        if (idempotency_header) headers.set(*idempotency_header, idempotency_key);
    }
};

// A context's session with its MCP server, and the tools as they were last listed.
struct McpSessionSlot {
    std::mutex mutex;
    std::unique_ptr<McpClientSession> session;
    std::optional<Json> tools;
    // What the last tool that was called said in place of a list.
    std::optional<std::string> no_list = {};
};

// What a provider has said of the stored secret that the calls of a context carry (provider/secret_trial.h).
enum class SecretVerdict { none, refused, accepted };

enum class LastCall {
    answered,      // or no try would ever bring an answer
    unanswered,    // no whole answer came
    out_of_reach,  // nothing left this machine: the provider, or whoever gives the token for it, cannot be reached
};

// What the provider calls of one run, check or single call share. Several threads may use it at once. It must be owned
// by a std::shared_ptr, because a sign-in request keeps it after its caller has stopped waiting.
class ProviderCallContext : public std::enable_shared_from_this<ProviderCallContext> {
  public:
    ProviderCallContext(Providers& providers, Store& store, ConnectionSnapshot snapshot, std::string person,
                        std::stop_token cancel, std::optional<WriteContext> write = {});

    Providers& providers;
    Store& store;
    const ConnectionSnapshot snapshot;
    // The key of the connection's tokens, pacing and counters.
    const ConnectionKey net_key;
    // Whose turn the calls take at the provider: that of a person or of the schedules. Empty where nobody is named.
    const std::string person;
    // Who makes them for that person, as the outbox does. Set before the first call.
    std::string sender = {};
    // Ends requests and waits with the Error "cancelled".
    const std::stop_token cancel;
    const std::optional<WriteContext> write;
    McpSessionSlot mcp;
    // The provider may have changed something: it got a call that could, and did not refuse it.
    std::atomic<bool> may_have_acted = false;
    std::atomic<LastCall> last_call = LastCall::answered;
    // How many seconds the last answer asked to wait, because the provider takes nothing at this moment.
    std::atomic<std::uint64_t> wait_asked = 0;
    std::atomic<SecretVerdict> secret = SecretVerdict::none;

    // The provider got a request of this method. Without an answer there is no status.
    void note_received(std::string_view method, int status = 0) {
        // By 408 some services say that they did not finish in time.
        const bool is_refused = status / 100 == 4 && status != 408;
        if (may_change(method) && !is_refused) may_have_acted = true;
    }

    // Whether a request of this method may change something at the provider.
    bool may_change(std::string_view method) const { return write && method != "GET"; }
    // Ends a request of this method. Nothing ends one that may change something, because its outcome must be known.
    std::stop_token request_cancel(std::string_view method) const {
        return may_change(method) ? std::stop_token() : cancel;
    }

    // The answer's body without secrets.
    std::string masked_answer(std::string_view body, bool is_json);
    // Remembers the texts of the value that hold "***".
    void note_masked(const Json& value);
    std::set<std::string, std::less<>> masked_texts();
    // For the body of a request that may change something: refuses a text or a name that holds one of those, or of
    // those that an answer of this context showed masked.
    void refuse_masked(const Json& body);
    // Why a request was refused like that. The script that made it may hide the reason.
    std::optional<std::string> refusal();

    // A job that the service still prepares: the next request to its address waits as long as the service asks, which
    // counts as a second at least and ten minutes at most. False when it was cancelled.
    void ask_later(const std::string& address, std::chrono::seconds delay);
    [[nodiscard]] bool await_turn(const std::string& address);

    bool is_dry() const { return write && write->dry_answer; }
    void record_dry_request(Json request);
    Json dry_requests();

    // Hides the connection's secrets, its cached token and every token that this context has met.
    std::shared_ptr<const SecretMask> mask();
    std::string masked(std::string_view text) { return mask()->masked(text); }
    void also_mask(std::string_view secret);
    void also_mask(const AccessToken& token);

  private:
    bool holds_masked(std::string_view text);

    std::mutex mutex_;
    std::shared_ptr<const SecretMask> mask_;  // replaced and never changed, so that it is used without the lock
    std::set<std::string, std::less<>> masked_texts_;
    std::optional<std::string> refusal_;
    std::map<std::string, Deadline> not_before_;  // by address
    Json dry_requests_ = Json::array();
};

// The header that signs a request in. `token` is for the kinds of sign-in that obtain one.
net::Headers auth_header_for(const ConnectionSnapshot& snapshot, const std::string& token);

}  // namespace tavro
