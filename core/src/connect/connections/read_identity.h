#pragma once

#include <string>

#include "connections/connection_snapshot.h"
#include "store/store.h"

namespace tavro {

// Whose records a connection reads and changes, as digests that tell nothing of a secret. Stored beside what holds for
// those records alone, it tells later whether the connection still leads to them.
struct SourceIdentity {
    // What the definition says: the addresses, the headers that go with each request, the request that signs in, and
    // which token of its answer counts. Any of these may name a tenant or a company.
    std::string place;
    std::string account;  // who signs in there

    bool operator==(const SourceIdentity&) const = default;
};

SourceIdentity source_identity(const Store& store, const ConnectionSnapshot& snapshot);

// Whether the records are of another source or account. Not every service tells who has signed in: then another sign-in
// may be of the same account.
bool is_other_source(const SourceIdentity& a, const SourceIdentity& b);

// What a stream reads on a connection. How far the stream has read says something of this alone, so a release that
// computed it otherwise would have every stream read everything again.
struct ReadIdentity {
    SourceIdentity source;
    std::string form;  // what makes rows of its records
    bool is_keyed;     // `stores_keyed_values`

    bool operator==(const ReadIdentity&) const = default;
};

ReadIdentity read_identity(const Store& store, const ConnectionSnapshot& snapshot, const StreamSpec& stream);

// The two digests that a definition decides alone. Earlier releases left out the request that signs in, so what they
// noted as the place is the beginning of the present text.
std::string place_digest(const ConnectorSpec& spec);
std::string form_digest(const StreamSpec& stream);

}  // namespace tavro
