#pragma once

#include <string_view>

#include "base/json.h"
#include "policy/caller.h"

// What agents and people are told of the stored connectors. No secret's value is among it.
namespace tavro {

// {connectors, note}, without the streams whose table the person does not see. Needs `read`.
Json connector_list(const Caller& caller);

// The whole definition with its code. Needs `read` and every stream whole.
Json connector_get(const Caller& caller, std::string_view name);

}  // namespace tavro
