#pragma once

#include <string>
#include <vector>

#include "builder/sessions.h"

// Which session may define a connector as a whole. Several may build one of the same name, also for different people:
// it belongs to the one that creates it, and the others change it, so that none undoes the work of another.
namespace tavro {

struct Connector;
struct ConnectorSpec;

// The session keeps the connector's sign-in and its streams.
void turn_into_change(BuilderSession& session, const Connector& connector);

// Does so when somebody else has created the connector since the session was opened, and then gives it as it is now.
std::optional<BuilderSession> join_connector_of_others(const BuilderCall& call, const BuilderSession& session);

// Remembers streams that this session has saved, which then count as built again where they had been removed. With the
// first ones it has created its connector.
void note_saved_streams(BuilderSession& session, const std::vector<std::string>& names);

// The version that a definition of this session may replace: none while somebody else may be creating the connector.
std::int64_t replaceable_version(const BuilderSession& session, const Connector& stored);

// Refuses a definition that would remove streams which others have added to the session's connector.
void refuse_loss_of_streams(const BuilderSession& session, const Connector& stored, const ConnectorSpec& spec);

}  // namespace tavro
