/*
 * Serves the screen of a builder session: `builder_app` reads the session, finds the op by name in
 * a table and runs it, with `state` as the default. Every op but `state` leaves an audit record
 * once its work is done. Answers, secrets and a started demonstration give back the new screen
 * state, so the screen need not ask for it again.
 */
#include <fmt/format.h>

#include "base/error.h"
#include "base/text.h"
#include "builder/access.h"
#include "builder/browsers.h"
#include "builder/builder.h"
#include "builder/turns.h"
#include "connections/connection_changes.h"
#include "hub/companion_folder.h"
#include "provider/providers.h"

namespace tavro {

namespace {

// Lives for one op only, as it refers to the session and views the arguments that `builder_app`
// holds.
struct ScreenCall : BuilderCall {
    const BuilderSession& session;  // as it was when the call came
    JsonView args;

    void audit(std::string_view action, std::string_view details = "") const {
        record_audit(caller.store, caller.person.email, action, "ok", session.connector + std::string(details));
    }
};

void note_screen(db::Connection&, BuilderSession& session) { session.state["has_screen"] = true; }

Json show_state(const ScreenCall& call) { return builder_screen_state(call, call.session); }

Json take_answer(const ScreenCall& call) {
    const auto step = call.args.text("step");
    const auto answered = builder_session_change(call, call.session.id, [&](db::Connection&, BuilderSession& session) {
        // The phase is looked at on the session handed to the change, not on `call.session`: an
        // answer sent twice finds the phase moved on and is refused.
        if (step == "auth" && session.is_in("auth_choice")) {
            choose_sign_in(session, call.args);
        } else if (step == "entities" && session.is_in("entity_choice")) {
            choose_entities(session, call.args);
        } else {
            throw Error("nothing to answer now");
        }
        session.state["paused"] = false;
    });
    call.audit("connector_builder_answer", " " + step);
    return builder_screen_state(call, answered);
}

Json take_secrets(const ScreenCall& call) {
    if (!call.session.takes_secrets()) throw Error("the secrets are asked once the streams are built");
    Json values = call.args.object("values");
    if (values.empty()) throw Error("`values`: {secret name: value}");
    // A pasted value loses the spaces around it; one that is blank stays in as an empty text.
    for (auto& value : values) value = std::string(trim(text_or_empty(value)));
    // The person at the screen enters them, who is not known by name.
    connector_secrets_set(call.runs.providers.connectors.tokens, Caller::administrator(call.caller.store),
                          call.session.connector, builder_connection(call.caller.store, call.session), values);
    call.audit("connector_builder_secrets", fmt::format(" ({} value(s), via the screen)", values.size()));
    // Must follow the storing, since it looks up which secrets are there and may move the session
    // on to `verify`. The session is read again below for the same reason.
    builder_secrets_stored(call.caller.store, call.signal, call.session.connector);
    return builder_screen_state(call, builder_session_read(call, call.session.id));
}

Json open_browser(const ScreenCall& call) {
    if (!call.session.is_in("browser") && !call.session.is_in("learn"))
        throw Error("the browser is opened at the first step of a site");
    builder_open_browser(call.open, call.args.text("name"), call.args.flag("extensions"));
    call.audit("connector_builder_open_browser");
    return {{"opened", true}};
}

Json install_extension(const ScreenCall& call) {
    if (!call.session.is_in("browser")) throw Error("the extension is installed at the first step of a site");
    const auto folder = companion_extension_install(call.companion);
    if (!folder) throw Error("this build has no copy of the extension to install");
    // On a server that may not start applications the folder is not shown, yet the extension is
    // installed and the screen gets the path.
    const bool revealed = call.open.starts_applications && call.open.show_folder(*folder);
    call.audit("connector_builder_install_extension");
    return {{"folder", folder->string()}, {"revealed", revealed}};
}

Json start_learning(const ScreenCall& call) {
    const auto learning = start_demonstration(call, call.session);
    call.audit("connector_builder_learn_start");
    return builder_screen_state(call, learning);
}

struct ScreenOp {
    std::string_view name;
    Json (*run)(const ScreenCall&);
};

constexpr ScreenOp kScreenOps[] = {
    {"state", show_state},
    {"answer", take_answer},
    {"secrets", take_secrets},
    {"open_browser", open_browser},
    {"install_extension", install_extension},
    {"learn_start", start_learning},
};

}  // namespace

Json builder_app(const BuilderCall& call, JsonView arguments) {
    auto session = builder_session_read(call, arguments.text("session"));
    // Marked with the first call only, so that later requests for the state do not change the
    // session.
    if (!session.view().flag("has_screen")) session = builder_session_change(call, session.id, note_screen);
    const auto name = arguments.maybe_text("op").value_or("state");
    std::vector<std::string> known;
    for (const auto& op : kScreenOps) {
        // The names passed over are collected for the error message, which is reached only when
        // none matches.
        if (op.name == name) return op.run({call, session, arguments});
        known.emplace_back(op.name);
    }
    throw Error(fmt::format("unknown op '{}' ({})", name, join(known, ", ")));
}

}  // namespace tavro
