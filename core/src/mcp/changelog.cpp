/*
 * Joins the running version with the embedded change list, parsed on each call.
 */
#include "mcp/changelog.h"

#include "api/server_state.h"
#include "embedded/changelog.h"

namespace tavro {

Json changelog() { return {{"release", kVersion}, {"engine", "core"}, {"changes", Json::parse(embedded::changelog)}}; }

}  // namespace tavro
