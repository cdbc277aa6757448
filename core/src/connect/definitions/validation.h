#pragma once

#include <stop_token>
#include <string_view>

#include "base/json_view.h"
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

// Refuses a member that no definition has, with the name that was probably meant: it would count as absent. What the
// `stored` definition has at that place already was never read, so it is left out, and whoever sends back what they
// have read is not refused.
Json refuse_unknown_members(const Json& given, const ConnectorSpec& stored);

// The definition without such members. One from the store may have been written for another version of Tavro.
Json without_unknown_members(const Json& given);

// Refuses a `semver` that goes backwards, or that rises less than the change of the streams requires: people who
// installed the connector rely on it. No rule applies when either specification has none, or both have the same.
void require_fitting_semver(const ConnectorSpec& stored, const ConnectorSpec& changed);

// The parts of `validate_connector_spec` that have a file of their own.

// The stored form of the specification's `auth`, or its first refusal. The `secrets` must have passed their own check.
Json check_auth(JsonView spec, const AddressRule& addresses, const std::stop_token& cancel);

// The stored form of the specification's `streams`, or their first refusal. No code is compiled here.
Json check_streams(db::Connection& db, JsonView spec, const DefinitionRules& rules);

}  // namespace tavro
