#pragma once

#include <string>
#include <vector>

#include "base/json.h"
#include "outbox/capture.h"
#include "store/store.h"

// What the `write` member of a stream's entry says.
namespace tavro {

// {column: path} for reading the provider's answer to a write: `write.mapping`, else the stream's mapping.
const Json& answer_paths(const StreamSpec& stream);

// The stream of a binding, as it is stored now. Refuses when its connector or the stream is gone or unreadable.
WritebackStream writeback_stream(const Store& store, db::Connection& db, const WritebackTable& binding);

}  // namespace tavro
