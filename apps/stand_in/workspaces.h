#pragma once

#include "stand_in/call.h"

// The list of an account's workspaces. Their data stays on the person's machine.
namespace tavro::stand_in {

net::Response list_workspaces(Call& call);
net::Response create_workspace(Call& call);
net::Response set_sign_in_domain(Call& call);

}  // namespace tavro::stand_in
