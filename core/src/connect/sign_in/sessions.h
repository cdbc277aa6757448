#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "connections/connection_snapshot.h"
#include "policy/caller.h"
#include "sign_in/live_connectors.h"

// Connectors whose `auth.kind` is "session" reach a site as a person's browser does. A session that a person shares is
// kept in the secrets of the connection "default": cookies and headers as JSON texts, and the person as its owner.
namespace tavro {

// As whom a person reads the site: as whoever has shared the session. While nobody has, as themselves, if their browser
// is connected, or else as the only one in the workspace whose browser is. Empty when there is none, or several.
std::string session_owner(BrowserHub& hub, const Store& store, const ConnectorSecrets& secrets,
                          const std::string& person);

// Why the connector may not read its site as this person; absent when it may. Whatever they see there comes to the
// authors of its code, and into the workspace's tables. So all of them must see whole what connectors read from that
// site.
std::optional<std::string> session_refusal(const Caller& owner, const Connector& connector);

// Names and values, in the order in which the browser sent them.
using SessionEntries = std::vector<std::pair<std::string, std::string>>;

// Both are empty when none are stored.
SessionEntries session_cookies(const ConnectionSnapshot& snapshot);
SessionEntries session_headers(const ConnectionSnapshot& snapshot);

// Stores what the person shares for the host at this moment into every session connector of that host. Sharing needs
// `write`, and `schema` where a connector has another person's session: the next run reads as whoever shared.
void save_shared_session(LiveConnectors& live, const Caller& sharer, const std::string& host,
                         const std::optional<std::string>& only_connector = {});

// The same for one connector that was just defined: people share during the demonstration, before it exists.
void save_shared_session_of(LiveConnectors& live, const Caller& sharer, const Connector& connector);

// Sets "cloud", "background", "browser" or "auto". Answers {connector, lane}.
Json connector_lane(LiveConnectors& live, Store& store, std::string_view connector, std::string_view lane);

// Drops what the person shares for the connector's site, and the connector's stored session. Answers {connector,
// forgotten, erased}.
Json session_forget(LiveConnectors& live, Store& store, const std::string& person, std::string_view connector);

}  // namespace tavro
