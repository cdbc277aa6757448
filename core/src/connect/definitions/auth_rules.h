#pragma once

#include <stop_token>

#include "base/json_view.h"
#include "definitions/definition_rules.h"

namespace tavro {

// The stored form of the specification's `auth`, or its first refusal. The `secrets` must have passed their own check.
Json check_auth(JsonView spec, const AddressRule& addresses, const std::stop_token& cancel);

}  // namespace tavro
