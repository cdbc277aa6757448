#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "provider/call_context.h"
#include "provider/requests.h"

namespace tavro {

// The context for the calls of one connection, or CredentialsRefused. Where the sign-in obtains a token, it also gets a
// valid one, except in a dry run; while that fails for the moment, it is a TemporaryFailure.
std::shared_ptr<ProviderCallContext> connection_call_context(Providers& providers, Store& store,
                                                             ConnectionSnapshot snapshot, std::string person,
                                                             std::stop_token cancel,
                                                             std::optional<WriteContext> write = {});

// Why the connection cannot be used until a person acts; absent when nothing is known of that. The provider is not
// asked.
std::optional<std::string> known_refusal(Providers& providers, Store& store, const ConnectionSnapshot& snapshot);

// What a provider answered, with the secrets masked in every member.
struct ProviderAnswer : ProviderResponse {
    int retries = 0;
    std::optional<Json> canned = {};  // the answer of a dry run, which has a status and nothing else

    bool says_json() const;
    // Null unless the text is JSON.
    Json json() const;
};

// One request below the connector's `base_url`: signed in, paced and, unless it is a write's, retried. Every status is
// an answer. A refused method, path or address, a failed sign-in and a provider that never answered are an Error.
// The request of a session connector follows `session_lane_call` instead. The body is a JSON text, "null" for none: it
// is sent as it stands.
ProviderAnswer provider_call(ProviderCallContext& context, std::string_view method, std::string_view path,
                             const Json& query, std::string_view body = "null");

}  // namespace tavro
