#pragma once

#include "base/json_view.h"
#include "db/connection.h"
#include "definitions/definition_rules.h"

namespace tavro {

// The stored form of the specification's `streams`, or their first refusal. No code is compiled here.
Json check_streams(db::Connection& db, JsonView spec, const DefinitionRules& rules);

}  // namespace tavro
