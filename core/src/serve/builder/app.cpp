#include <fmt/format.h>

#include "base/error.h"
#include "base/text.h"
#include "builder/browsers.h"
#include "builder/builder.h"
#include "builder/built_connector.h"
#include "builder/screen_state.h"
#include "connectors/connection_changes.h"
#include "connectors/connections.h"
#include "connectors/whole_sight.h"
#include "hub/companion_folder.h"
#include "provider/providers.h"
#include "site_learning/site_learn.h"

namespace tavro {

namespace {

struct ScreenCall : BuilderCall {
    const BuilderSession& session;  // as it was when the call came
    JsonView args;

    void audit(std::string_view action, std::string_view details = "") const {
        store_audit(caller.store, caller.person.email, action, "ok", session.connector + std::string(details));
    }
};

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
        if (!contains(listed, name) || contains(chosen, name)) continue;
        chosen.push_back(name);
        statuses[name] = {{"state", "todo"}};
    }
    if (chosen.empty()) throw Error("`names`: at least one of the listed entities");
    session.state["entity_choice"] = chosen;
    session.state["queue"] = chosen;
    session.state["current"] = chosen.front();
    session.state["entity_status"] = std::move(statuses);
    session.state["phase"] = "build";
    session.log("Chosen: " + join(chosen, ", "));
}

void note_screen(db::Connection&, BuilderSession& session) { session.state["has_screen"] = true; }

Json show_state(const ScreenCall& call) { return builder_screen_state(call, call.session); }

Json take_answer(const ScreenCall& call) {
    const auto step = call.args.text("step");
    const auto answered = builder_session_change(call, call.session.id, [&](db::Connection&, BuilderSession& session) {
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

void verify_once_secrets_are_complete(db::Connection& db, BuilderSession& session) {
    // What the last check said was about the access before.
    if (session.is_in("verify")) session.state["verify"] = nullptr;
    if (!session.is_in("secrets") || !builder_secrets_complete(db, session.connector)) return;
    session.state["phase"] = "verify";
    session.log("Access saved");
    session.state["paused"] = false;
}

Json take_secrets(const ScreenCall& call) {
    if (!call.session.takes_secrets()) throw Error("the secrets are asked once the streams are built");
    Json values = call.args.object("values");
    if (values.empty()) throw Error("`values`: {secret name: value}");
    // A session never ends, and whoever sets the secrets decides which account the connector reads and writes.
    require_connector_whole(definition_sight(call.caller), load_connector(call.caller.store, call.session.connector));
    for (auto& value : values) value = std::string(trim(text_or_empty(value)));
    connector_secrets_set(call.runs.providers.connectors.tokens, call.caller.store, call.session.connector,
                          kDefaultConnection, values, "admin");
    call.audit("connector_builder_secrets", fmt::format(" ({} value(s), via the screen)", values.size()));
    return builder_screen_state(call, builder_session_change(call, call.session.id, verify_once_secrets_are_complete));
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
    const bool revealed = builder_reveal(call.open, *folder);
    call.audit("connector_builder_install_extension");
    return {{"folder", folder->string()}, {"revealed", revealed}};
}

void require_ready_to_learn(BrowserHub& hub, const BuilderSession& session) {
    const auto last = learn_session_brief(hub, session.created_by, session.view().text("learn_id"));
    const bool was_cancelled = session.is_in("learn") && JsonView(last).text("phase") == "cancelled";
    if (!session.is_in("browser") && !was_cancelled) throw Error("the site is opened once the browser is ready");
}

// The browser is told outside the transaction. Of two calls at once the hub refuses the second.
Json start_learning(const ScreenCall& call) {
    require_ready_to_learn(call.hub, call.session);
    const auto started =
        site_learn_start(call.hub, call.caller.person.email, "https://" + call.session.domain,
                         "Create the connector for " + call.session.name, call.session.connector, call.open);
    const auto learning = builder_session_change(call, call.session.id, [&](db::Connection&, BuilderSession& session) {
        session.state["learn_id"] = started.at("session");
        session.state["phase"] = "learn";
        session.log(session.domain + " opened in your browser");
        session.state["paused"] = false;
    });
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
    if (!session.view().flag("has_screen")) session = builder_session_change(call, session.id, note_screen);
    const auto name = arguments.maybe_text("op").value_or("state");
    std::vector<std::string> known;
    for (const auto& op : kScreenOps) {
        if (op.name == name) return op.run({call, session, arguments});
        known.emplace_back(op.name);
    }
    throw Error(fmt::format("unknown op '{}' ({})", name, join(known, ", ")));
}

}  // namespace tavro
