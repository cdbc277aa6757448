#pragma once

#include "catalog/connector_spec.h"

namespace tavro {

// Refuses a member that no definition has, with the name that was probably meant: it would count as absent. What the
// `stored` definition has at that place already was never read, so it is left out, and whoever sends back what they
// have read is not refused.
Json refuse_unknown_members(const Json& given, const ConnectorSpec& stored);

// The definition without such members. One from the store may have been written for another version of Tavro.
Json without_unknown_members(const Json& given);

}  // namespace tavro
