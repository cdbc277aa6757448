// The commands that reach a workspace's data. Each checks its arguments and makes one call of the server's local API.
// The rules admit only characters that need no escaping, because the arguments become part of the request line.

#include <fmt/format.h>
#include <re2/re2.h>

#include "app/app.h"
#include "app/command.h"
#include "base/error.h"

namespace tavro::desktop {

namespace {

struct Rule {
    RE2 pattern;
    const char* refusal;

    // Gives the text when the whole of it follows the pattern.
    std::string operator()(std::string text) const {
        if (!RE2::FullMatch(text, pattern)) throw Error(refusal);
        return text;
    }
};

const Rule kPart{"rows|tables|extras|status|columns|connectors", "unknown part"};
const Rule kTable{"[a-z0-9_]{0,64}", "bad table name"};
const Rule kConnectionAction{"save|check|delete|default|schedule|schedule_enable", "bad action"};
const Rule kExtensionAction{"list|install|cancel|remove", "unknown action"};
const Rule kExtension{"[A-Za-z0-9_]+", "unknown extension"};

// The account service does not know the sign-in, and gives no sentence with its 401. One with a sentence comes from the
// server itself, which tells the same in the account's status.
bool is_sign_in_refused(const Refusal& refusal) {
    return refusal.status == 401 && !JsonView(refusal.answer).maybe_text("error");
}

// The window signs out when its list is refused with {"sign_in_refused", "error"}. With {"workspaces", "error"} it gets
// the last list, because the service gives none.
Json workspace_api(App& app, JsonView arguments) {
    try {
        return app.engine.local("POST", "/local/api", members_of(arguments, {"method", "path", "body"}));
    } catch (const Refusal& refusal) {
        if (arguments.text("method") != "GET") throw;
        if (is_sign_in_refused(refusal)) return {{"sign_in_refused", true}, {"error", refusal.what()}};
        const auto& last_list = member(refusal.answer, "workspaces");
        if (!last_list.is_array()) throw;
        return {{"workspaces", last_list}, {"error", refusal.what()}};
    }
}

Json overview(App& app, JsonView arguments) {
    return app.engine.local("GET", in_workspace("/local/overview", arguments));
}

Json data_part(App& app, JsonView arguments) {
    auto path = in_workspace("/local/data", arguments);
    path += "&part=" + kPart(arguments.text("part"));
    if (const auto table = kTable(arguments.text("table")); !table.empty()) path += "&table=" + table;
    return app.engine.local("GET", path);
}

Json local_space(App& app, JsonView arguments) {
    return app.engine.local("POST", "/local/spaces", members_of(arguments, {"slug"}));
}

Json backup_now(App& app, JsonView arguments) {
    const auto answer = app.engine.local("POST", in_workspace("/local/backup", arguments));
    return "Backup written: " + text_or_empty(member(answer, "backup"));
}

Json connectors_state(App& app, JsonView arguments) {
    return app.engine.local("GET", in_workspace("/local/connectors", arguments));
}

Json connector_secrets(App& app, JsonView arguments) {
    auto body = members_of(arguments, {"workspace", "connector", "values"});
    body["workspace"] = arguments.text("workspace");
    return app.engine.local("POST", "/local/connectors/secrets", body);
}

Json connection_action(App& app, JsonView arguments) {
    kConnectionAction(arguments["body"].text("action"));
    auto body = arguments.json("body");
    body["workspace"] = arguments.text("workspace");
    return app.engine.local("POST", "/local/connections", body);
}

Json extensions(App& app, JsonView arguments) {
    const auto action = kExtensionAction(arguments.text("action"));
    if (action == "list") return app.engine.local("GET", "/local/extensions");
    const auto route = fmt::format("/local/extensions/{}/{}", kExtension(arguments.text("id")), action);
    return app.engine.local("POST", in_workspace(route, arguments));
}

Json track_event(App& app, JsonView arguments) {
    app.track(arguments.text("action"), arguments.text("outcome"));
    return nullptr;
}

}  // namespace

Commands data_commands() {
    using enum Parameter::Kind;
    constexpr Parameter workspace{"workspace", optional_text};
    return {
        {"workspace_api", {{"method", text}, {"path", text}}, workspace_api},
        {"overview", {workspace}, overview},
        {"data_part", {{"part", text}, workspace, {"table", optional_text}}, data_part},
        {"local_space", {{"slug", text}}, local_space},
        {"backup_now", {workspace}, backup_now},
        {"connectors_state", {workspace}, connectors_state},
        {"connector_secrets", {workspace, {"connector", text}, {"values", json}}, connector_secrets},
        {"connection_action", {workspace, {"body", json}}, connection_action},
        {"extensions", {{"action", text}, {"id", optional_text}, workspace}, extensions},
        {"track_event", {{"action", text}, {"outcome", text}}, track_event},
    };
}

}  // namespace tavro::desktop
