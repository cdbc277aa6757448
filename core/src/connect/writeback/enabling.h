#pragma once

#include <optional>
#include <stop_token>
#include <string>

#include "base/json.h"
#include "outbox/bindings.h"
#include "policy/caller.h"

// Agents request write-back, people enable it.
namespace tavro {

struct Providers;

// The tool `connector_write_request_enable`: runs the stream's `create` and `update` on a sample row without sending
// anything, records what they would send, and after a clean run asks for a person's approval. The sample gives values
// for some or all writable columns. Needs `write` and the whole connector in sight.
Json connector_write_request_enable(Providers& providers, const Caller& caller, const BindingKey& key,
                                    const Json& sample, std::stop_token cancel);

struct WritebackSwitch {
    BindingKey key;
    bool enable;
    std::optional<std::string> hash;  // of the dry run that the person read
};
// A person who manages the workspace enables or pauses a stream. Needs the whole connector in sight, like the request.
// Gives the status of the connector.
Json writeback_set(const Caller& caller, const WritebackSwitch& request);

}  // namespace tavro
