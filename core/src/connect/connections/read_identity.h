#pragma once

#include <string>

#include "connections/connection_snapshot.h"
#include "store/store.h"

namespace tavro {

// What a stream reads on a connection, as digests that tell nothing of a secret. How far the stream has read says
// something of this alone, so a release that computed them otherwise would have every stream read everything again.
struct ReadIdentity {
    std::string source;   // the address, and the headers that may name a tenant there
    std::string account;  // whose records the service gives
    std::string form;     // what makes rows of its records
    bool is_keyed;        // `stores_keyed_values`

    bool operator==(const ReadIdentity&) const = default;
};

ReadIdentity read_identity(const Store& store, const ConnectionSnapshot& snapshot, const StreamSpec& stream);

// The two digests that a definition decides alone.
std::string source_digest(const ConnectorSpec& spec);
std::string form_digest(const StreamSpec& stream);

// Whether the records are of another source or account. Not every service tells who has signed in: then another sign-in
// may be of the same account.
bool is_other_source(const ReadIdentity& a, const ReadIdentity& b);

}  // namespace tavro
