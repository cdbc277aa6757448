#pragma once

#include "base/json.h"

namespace tavro {

// Marks the schema of an argument that a tool takes but agents are not told of.
inline constexpr const char* kUnlisted = "unlisted";

// Makes the arguments of a call what the tool's schema says, so that a handler finds each of the right kind, from the
// list of its words where there is one, and with its default where none was given. Some agent programs send a list, an
// object or a number as text: it is read. A null counts as missing, and so does a number below zero where the schema
// has a default. Everything else is refused with the argument's name, and so is an argument that the tool doesn't have.
//
// The arguments are changed in their place, since a message may hold megabytes of rows.
void check_arguments(const Json& properties, Json& arguments);

}  // namespace tavro
