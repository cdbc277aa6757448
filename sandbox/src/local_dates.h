#pragma once

#include <quickjs.h>

namespace tavro::sandbox {

// Has the functions `toLocaleString`, `toLocaleDateString` and `toLocaleTimeString` of dates heed the language, the
// time zone and the other options that scripts give them. The engine's own ignore all of these, and tell every time in
// UTC. A part of the language for `new_context`, after the dates themselves.
int add_local_dates(JSContext* js);

}  // namespace tavro::sandbox
