#pragma once

#include "base/json_view.h"

namespace tavro {

// The arguments of a call as the tool's schema wants them, so that no handler takes a value of the wrong kind for a
// missing one. Some agent programs send a list, an object or a number as text: it is read. A null counts as missing.
// Everything else of another kind is refused with the argument's name, and so is an argument that the tool doesn't
// have.
Json checked_arguments(const Json& properties, JsonView arguments);

}  // namespace tavro
