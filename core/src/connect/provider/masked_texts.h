#pragma once

#include "provider/call_context.h"

// A run stores "***" where a record shows one of its connection's secrets, and nobody can tell that from what people
// write. So the digests of these texts are kept, and a write-back never sends such a text to the provider, which has
// the secret in its place.
namespace tavro {

// After a run: keeps the digests of the texts that its answers showed masked.
void keep_masked_texts(ProviderCallContext& context);

// Before a write: has the context refuse the masked texts that the handler's request holds, also where somebody has
// changed one and left the mask in it.
void refuse_masked_texts(ProviderCallContext& context, const Json& request);

}  // namespace tavro
