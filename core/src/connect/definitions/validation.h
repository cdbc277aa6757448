#pragma once

#include <stop_token>
#include <string_view>

#include "catalog/connector_spec.h"
#include "definitions/definition_rules.h"
#include "store/store.h"

namespace tavro {

// Gives the form in which a connector's definition is stored, or the first refusal. That form is built anew: it has
// only known members, none that is null, and every default of `auth` and `secrets`; validating it gives it again.
// The hosts are looked up, so the caller must not hold the writer; `cancel` ends the wait for a resolver.
ConnectorSpec validate_connector_spec(Store& store, std::string_view connector, const Json& given,
                                      const DefinitionRules& rules, const std::stop_token& cancel);

// For definitions from agents and packages. This sign-in belongs to the person who makes it in the window.
void refuse_mcp_oauth(const ConnectorSpec& spec);

}  // namespace tavro
