#pragma once

#include <string>
#include <vector>

#include "catalog/connector_spec.h"

// A stored connector as the public store would show it.
namespace tavro {

// The package fields that a publication needs and the definition lacks.
std::vector<std::string> list_publish_gaps(const ConnectorSpec& spec);

// {kind, actions, hosts, scopes, plans, tavro_release, missing_for_publish, site}
Json package_summary(const ConnectorSpec& spec);

}  // namespace tavro
