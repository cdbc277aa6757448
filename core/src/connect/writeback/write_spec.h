#pragma once

#include <string>
#include <vector>

#include "base/json.h"
#include "outbox/capture.h"

// What the `write` member of a stream's entry says.
namespace tavro {

// Values of the stream's table as a handler reads them. The table holds a boolean as 0 or 1, and JSON as its text.
Json handler_values(Json values, const StreamSpec& stream);

// {column: path} for reading the provider's answer to a write: `write.mapping`, else the stream's mapping.
const Json& answer_paths(const StreamSpec& stream);

// The stream of a binding, as it is stored now. Refuses when its connector or the stream is gone or unreadable.
WritebackStream writeback_stream(db::Connection& db, const WritebackTable& binding);

}  // namespace tavro
