/*
 * Applies the person's choices to a builder session and moves it to its next phase: the sign-in
 * leads to `entities`, the entities to `build`, the opened site to `learn`. The two choices only
 * change the session they are given and leave storing it to the caller; opening the site stores
 * its change itself.
 */
#include "builder/turns.h"

#include <vector>

#include "base/error.h"
#include "base/text.h"
#include "definitions/whole_sight.h"
#include "site_learning/site_learn.h"

namespace tavro {

namespace {

// Besides the phase `browser`, a demonstration that was cancelled may be started over: the session
// is still in `learn` then, so the hub is asked how the last one ended.
void require_ready_to_learn(BrowserHub& hub, const BuilderSession& session) {
    const auto last = learn_session_brief(hub, session.created_by, session.view().text("learn_id"));
    const bool was_cancelled = session.is_in("learn") && JsonView(last).text("phase") == "cancelled";
    if (!session.is_in("browser") && !was_cancelled) throw Error("the site is opened once the browser is ready");
}

}  // namespace

void choose_sign_in(BuilderSession& session, JsonView args) {
    const auto& methods = session.view().list("auth_methods");
    const auto index = args.maybe_count("index");
    if (!index || *index >= std::ssize(methods)) throw Error("`index`: one of the listed ways to authenticate");
    const Json method = methods.at(static_cast<std::size_t>(*index));
    session.log("Chosen: " + JsonView(method).text("label"));
    session.state["auth_choice"] = method;
    session.state["phase"] = "entities";
}

void choose_entities(BuilderSession& session, JsonView args) {
    std::vector<std::string> listed, chosen;
    for (JsonView entity : session.view().list("entities")) listed.push_back(entity.text("name"));
    Json statuses = Json::object();
    for (const auto& name : args.texts("names")) {
        // Unknown names and repeats are dropped without an error: with `contacts` and `deals`
        // listed, the names `deals`, `deals`, `notes` choose just `deals`.
        if (!contains(listed, name) || contains(chosen, name)) continue;
        chosen.push_back(name);
        statuses[name] = {{"state", "todo"}};
    }
    if (chosen.empty()) throw Error("`names`: at least one of the listed entities");
    session.state["entity_choice"] = chosen;
    // The queue starts with the entity that is also `current`.
    session.state["queue"] = chosen;
    session.state["current"] = chosen.front();
    session.state["entity_status"] = std::move(statuses);
    session.state["phase"] = "build";
    session.log("Chosen: " + join(chosen, ", "));
}

// The browser is told outside the transaction. Of two calls at once the hub refuses the second.
BuilderSession start_demonstration(const BuilderCall& call, const BuilderSession& session) {
    const auto site = "https://" + session.domain;
    // Both checks come before the hub is told to start, so a refusal opens nothing in the browser.
    require_ready_to_learn(call.hub, session);
    require_site_whole(call.caller, site);
    const auto started = site_learn_start(call.hub, call.caller.person.email, site,
                                          "Create the connector for " + session.name, session.connector, call.open);
    return builder_session_change(call, session.id, [&](db::Connection&, BuilderSession& learning) {
        learning.state["learn_id"] = started.at("session");
        learning.state["phase"] = "learn";
        learning.log(learning.domain + " opened in your browser");
        learning.state["paused"] = false;
    });
}

}  // namespace tavro
