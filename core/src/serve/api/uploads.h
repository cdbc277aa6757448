#pragma once

#include "api/route.h"

// One-time links through which a person sends a file to a workspace. The token in the path is the only credential.
namespace tavro::api {

Answer upload_page(ServerCall& call);
// Refuses a link that takes no file, before the file is received. Gives the person who asked for it.
std::string upload_check(ServerCall& call);
Answer upload_put(ServerCall& call);

}  // namespace tavro::api
