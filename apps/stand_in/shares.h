#pragma once

#include "stand_in/call.h"

// The account's halves of the keys of protected data. A share leaves only through a browser's unlock.
namespace tavro::stand_in {

net::Response put_share(Call& call);
net::Response share_exists(Call& call);
net::Response delete_share(Call& call);
net::Response begin_unlock(Call& call);
net::Response release_share(Call& call);

}  // namespace tavro::stand_in
