#pragma once

#include "stand_in/call.h"

namespace tavro::stand_in {

// The desktop application's update feed, archives and signatures: the files of `updates/` in the state folder.
net::Response update_file(Call& call);

}  // namespace tavro::stand_in
