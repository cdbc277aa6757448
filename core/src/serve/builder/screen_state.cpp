/*
 * Puts together, as one JSON object, what the page shows of a session. Part of it is copied from
 * the session, and the rest is looked up at the moment of asking: the connector as built so far,
 * which secrets are stored, the browser link and how long the agent has been quiet. The helpers
 * for secrets and browser give an empty list or null outside their phases, so the page finds the
 * same keys in each phase.
 */
#include "builder/turns.h"

#include <fmt/format.h>

#include <span>

#include "base/json.h"
#include "base/text.h"
#include "builder/browsers.h"
#include "builder/built_connector.h"
#include "builder/texts.h"
#include "link/browser.h"
#include "site_learning/site_learn.h"

namespace tavro {

namespace {

using Labels = std::span<const std::string_view>;

// These labels must equal the `step` of the phases, as builder_step_rows finds the current step by
// comparing the texts.
constexpr std::string_view kApiSteps[] = {"Documentation", "Authentication", "What to bring in",
                                          "Building",      "Connect",        "Check"};
constexpr std::string_view kSiteSteps[] = {"Browser", "Show the site", "Building"};

// In a phase that belongs to no step, all steps are done.
Json builder_step_rows(const BuilderSession& session) {
    const auto labels = session.view().text("source") == "site" ? Labels(kSiteSteps) : Labels(kApiSteps);
    const auto current = std::ranges::find(labels, session.phase().step);
    Json rows = Json::array();
    for (auto label = labels.begin(); label != labels.end(); ++label) {
        const auto* state = label < current ? "done" : label == current ? "current" : "todo";
        rows.push_back({{"label", *label}, {"state", state}});
    }
    return rows;
}

// A name such as `API_USERNAME` is typed in plain view; one without user, login or client_id in
// it, such as `api_token`, is hidden.
bool is_typed_hidden(std::string_view secret) {
    const auto name = lower(secret);
    return name.find("user") == name.npos && name.find("login") == name.npos && name.find("client_id") == name.npos;
}

Json secret_slots(db::Connection& db, const BuilderSession& session, const ConnectorSpec& spec) {
    Json slots = Json::array();
    // Outside the phases that take secrets, or for a connector without sign-in, the page gets no
    // fields to fill.
    if (!session.takes_secrets() || sign_in_kind(spec) == SignInKind::none) return slots;
    const auto stored = builder_secrets(db, session.connector);
    const auto help_url = session.view()["auth_choice"].maybe_text("how_to_get_url");
    for (const auto& secret : spec.secrets) {
        slots.push_back({{"name", secret.name},
                         {"label", secret.label.value_or(secret.name)},
                         {"secret", is_typed_hidden(secret.name)},
                         {"filled", stored.contains(secret.name)},
                         {"help_url", or_null(help_url)}});
    }
    return slots;
}

Json browser_state(const BuilderCall& call, const BuilderSession& session) {
    if (!session.is_in("browser")) return nullptr;
    return {{"connected", call.hub.hub_has_browser(session.created_by)},
            {"installed", installed_browsers(call.home)},
            {"can_open", call.open.starts_applications}};
}

}  // namespace

Json builder_screen_state(const BuilderCall& call, const BuilderSession& session) {
    auto db = store_reader(call.caller.store);
    const auto state = session.view();
    const auto phase = session.phase();
    const auto connector = built_connector(*db, session.connector);
    // A new connector is first stored together with its first stream; until then an empty spec
    // answers the questions below.
    const auto spec = connector ? connector->spec : ConnectorSpec();
    // The fallback is for the status line; the `current` that the page gets further down is copied
    // from the state as it is.
    const auto current = state.maybe_text("current").value_or("the next entity");
    // The agent's silence matters when it is its turn, and also in a pause, when it has to be
    // called back; at other times the page gets null.
    const bool agent_is_expected = phase.is_agents_turn() || state.flag("paused");

    Json screen = {{"session", session.id},
                   {"mode", session.mode},
                   {"name", session.name},
                   {"domain", session.domain},
                   {"docs_url", session.docs_url},
                   {"logo", or_null(session.logo)},
                   {"connector", session.connector},
                   {"phase", state.text("phase")},
                   {"status_line", filled_text(phase.status_line, {{"name", session.name}, {"current", current}})},
                   {"steps", builder_step_rows(session)}};
    for (const auto* key : {"auth_methods", "auth_choice", "entities", "preselected", "entity_choice", "entity_status",
                            "current", "queue", "existing_streams"})
        screen[key] = state.json(key);
    screen["slots"] = secret_slots(*db, session, spec);
    screen["source"] = state.json("source");
    screen["browser"] = browser_state(call, session);
    screen["learn"] = learn_session_brief(call.hub, session.created_by, state.text("learn_id"));
    screen["oauth_sign_in_in_window"] = sign_in_kind(spec) == SignInKind::oauth2 && needs_authorization(spec);
    for (const auto* key : {"verify", "log", "paused"}) screen[key] = state.json(key);
    screen["claude_idle_s"] = agent_is_expected ? or_null(agent_idle_seconds(*db, session.id)) : Json();
    screen["resume_text"] =
        fmt::format("Continue the connector session {0}: call connector_builder_step with session {0}.", session.id);
    return screen;
}

}  // namespace tavro
