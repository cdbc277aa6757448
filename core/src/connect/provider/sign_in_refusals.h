#pragma once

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

}  // namespace tavro
