#pragma once

#include <string>

#include "base/json.h"
#include "catalog/connector_spec.h"
#include "outbox/entry.h"

// What a stream's handlers get as `ctx.write`.
namespace tavro {

// Values of the stream's table as a handler reads them. The table holds a boolean as 0 or 1, and JSON as its text.
Json handler_values(Json values, const StreamSpec& stream);

// The ID by which the provider knows the record of an update.
std::string provider_id_of(const OutboxEntry& entry);

Json build_write_request(const OutboxEntry& entry, const StreamSpec& stream);

}  // namespace tavro
