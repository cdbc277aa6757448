#include "provider/secret_trial.h"

#include <fmt/format.h>

#include <algorithm>

#include "connections/connections.h"
#include "connections/failures.h"
#include "provider/requests.h"

namespace tavro {

namespace {

constexpr SignInKind kSecretKinds[] = {SignInKind::bearer, SignInKind::header, SignInKind::query, SignInKind::basic};

}  // namespace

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

SecretTrial::SecretTrial(ProviderCallContext& context) : context_(context) {
    const auto& snapshot = context.snapshot;
    if (context.secret == SecretVerdict::accepted || sign_in_kind(snapshot.spec()) != SignInKind::basic) return;
    turn_.emplace(context.providers.connectors.passwords,
                  PasswordTurns::Password(context.net_key, sign_in_basis(snapshot)), context.cancel);
    if (turn_->was_accepted()) {
        context.secret = SecretVerdict::accepted;
        return;
    }
    require_unrefused_sign_in(context.store, snapshot);
    // The refusal of a password that was replaced meanwhile is not stored.
    if (context.secret == SecretVerdict::refused || !still_current(*store_reader(context.store), snapshot))
        refuse_outdated(snapshot);
}

void SecretTrial::judge(int status) {
    if (context_.secret == SecretVerdict::accepted || speaks_of_this_moment(status)) return;
    if (std::ranges::count(kSecretKinds, sign_in_kind(context_.snapshot.spec())) == 0) return;
    if (status != 401) {
        context_.secret = SecretVerdict::accepted;
        if (turn_) turn_->accept();
        return;
    }
    if (turn_) turn_->refuse();
    // Another request that carries the same password may still be accepted. The next one goes alone, and tells.
    const bool in_company = turn_ && !turn_->is_alone();
    if (in_company && !context_.write) return;
    auto unjudged = SecretVerdict::none;
    context_.secret.compare_exchange_strong(unjudged, SecretVerdict::refused);
    if (turn_ && !in_company) keep_refusal(context_, "HTTP 401: the password was refused", MendedBy::person);
}

}  // namespace tavro
