#pragma once

#include <stop_token>
#include <string>
#include <string_view>

#include "base/json_view.h"
#include "hub/browser_hub.h"
#include "link/browser.h"

// How an agent learns a site from a person's demonstration. `person` is that person's e-mail, and the caller has asked
// for their right `schema`. `id` names one of their sessions; any other is refused with "no learning session '<id>'".
// `arguments` is an object with the members named below, each of which has a default.
namespace tavro {

// Has the person's companion open the site and record, and brings their browser to the front. An empty connector name
// is made from the site's.
Json site_learn_start(BrowserHub& hub, const std::string& person, std::string_view site, std::string_view goal,
                      std::string_view connector, const OpenCommand& open);

// With `wait`, a demonstration in progress gets up to 25 seconds to bring something new. Tells of a session that is
// shared with the workspace.
Json site_learn_status(BrowserHub& hub, const std::string& person, std::string_view workspace, const std::string& id,
                       bool wait, const std::stop_token& cancel);

Json site_learn_stop(BrowserHub& hub, const std::string& person, const std::string& id);

// A page of the exchanges' lines: `contains`, `kind`, `all`, `offset`, `limit`.
Json site_learn_calls(BrowserHub& hub, const std::string& person, const std::string& id, JsonView arguments);

// One exchange in full: `index`.
Json site_learn_call(BrowserHub& hub, const std::string& person, const std::string& id, JsonView arguments);

// Shows the person what the agent understood: `actions`. A refusal changes nothing.
Json site_learn_note(BrowserHub& hub, const std::string& person, const std::string& id, JsonView arguments);

// One read through the person's browser, after they pressed Done: `method`, `url`, `headers`, `body`, `endpoint`.
Json site_learn_try(BrowserHub& hub, const std::string& person, const std::string& id, JsonView arguments,
                    const std::stop_token& cancel);

// {id, phase, site, gestures, exchanges, notes} for the connector builder; null when the person has no such session.
Json learn_session_brief(BrowserHub& hub, const std::string& person, const std::string& id);

}  // namespace tavro
