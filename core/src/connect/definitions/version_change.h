#pragma once

#include "catalog/connector_spec.h"

namespace tavro {

// Refuses a `semver` that goes backwards, or that rises less than the change of the streams requires: people who
// installed the connector rely on it. No rule applies when either specification has none, or both have the same.
void require_fitting_semver(const ConnectorSpec& stored, const ConnectorSpec& changed);

}  // namespace tavro
