#pragma once

#include "stand_in/call.h"

// The store of connectors: a server files a draft, a person publishes it on its page, and anybody fetches the package.
namespace tavro::stand_in {

net::Response file_draft(Call& call);
net::Response show_draft(Call& call);
net::Response publish_draft(Call& call);
net::Response published_package(Call& call);

}  // namespace tavro::stand_in
