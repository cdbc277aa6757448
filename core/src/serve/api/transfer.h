#pragma once

#include "api/route.h"

// The upload of a workspace that `tavro-core export-space` wrote.
namespace tavro::api {

// Refuses a request without a well-formed key before its body is read.
std::string transfer_key_check(ServerCall& call);
Answer admin_space_import(AdministratorCall& call);

}  // namespace tavro::api
