#pragma once

#include <string_view>

#include "catalog/stream_tables.h"
#include "definitions/connector.h"
#include "policy/caller.h"

// A provider holds the data of a stream's table without any mask. Only a caller from whom nothing of that table is kept
// may reach the provider, read the stream's code or change it.
namespace tavro {

// The sight for reading and changing definitions. No policy shows a table that does not exist, which would lock its
// people out of a connector after a purge. Here a stream's missing table is judged as it would be made again.
Sight definition_sight(const Caller& caller);

// Not only the columns that are mapped today: the table keeps those that left the mapping.
bool sees_stream_whole(const Sight& sight, const StreamSpec& stream);
// The same of every stream.
bool sees_connector_whole(const Sight& sight, const Connector& connector);

void require_stream_whole(const Sight& sight, const StreamSpec& stream);
void require_connector_whole(const Sight& sight, const Connector& connector);
// For a person's decision on the connector of this name, its streams or its connections: whoever sets the secrets
// decides which account it reads and writes. Refuses whoever does not manage the workspace or see the connector whole.
// An unknown name is refused only to those from whom something is kept.
void require_connector_manager(const Caller& caller, std::string_view name);
// The same of every connector that reads the site of this address.
bool sees_site_whole(const Caller& caller, std::string_view address);
void require_site_whole(const Caller& caller, std::string_view address);

}  // namespace tavro
