#include "provider/sign_in_refusals.h"

#include <fmt/format.h>

#include "connections/connections.h"
#include "connections/failures.h"

namespace tavro {

void require_unrefused_sign_in(Store& store, const ConnectionSnapshot& snapshot) {
    const auto stored = sign_in_refusal(*store_reader(store), snapshot.connector.name, snapshot.connection);
    if (stored) throw SignInRefused(*stored);
}

std::string keep_refusal(const ProviderCallContext& context, std::string_view reason, MendedBy mended_by) {
    const auto& snapshot = context.snapshot;
    const bool by_signing_in = mended_by != MendedBy::new_secrets && needs_authorization(snapshot.spec());
    auto text = fmt::format("{}. Connection '{}' of '{}' stays unused until {}an administrator {} in the console",
                            reason, snapshot.connection, snapshot.connector.name,
                            mended_by == MendedBy::definition ? "the connector's `auth` is corrected, or " : "",
                            by_signing_in ? "clicks “Connect” to sign in again" : "enters its secrets again");
    record_sign_in_refusal(context.store, snapshot, text, mended_by);
    return text;
}

}  // namespace tavro
