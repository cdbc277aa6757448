#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "connections/connection_changes.h"
#include "provider/call_context.h"

// A provider may lock an account after a few refused sign-ins. So a refusal is stored, and whoever needs the sign-in
// afterwards gets it from there until it is mended.
namespace tavro {

// Throws the stored refusal as SignInRefused.
void require_unrefused_sign_in(Store& store, const ConnectionSnapshot& snapshot);

// Gives the text that is stored: the reason, and what a person has to do.
std::string keep_refusal(const ProviderCallContext& context, std::string_view reason, MendedBy mended_by);

// One request that may carry a stored secret, from before it is sent until its answer is judged. What the provider says
// of the secret is kept in the context: 401 refuses it, unless the provider has accepted it before. Such a 401 is about
// what was asked for.
//
// A password (`basic`) is tried by one request at a time until it is accepted, and its refusal is stored. A key locks
// no account when it is refused, so nothing keeps others from sending it.
class SecretTrial {
  public:
    // Waits for the turn of a password. Fails with SignInRefused once it was refused, and with a TemporaryFailure when
    // the context's password is no longer the connection's.
    explicit SecretTrial(ProviderCallContext& context);

    void judge(int status);

  private:
    ProviderCallContext& context_;
    std::optional<PasswordTurns::Turn> turn_;
};

}  // namespace tavro
