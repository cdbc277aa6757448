#include "api/connections.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include "api/workspaces.h"
#include "base/html.h"
#include "base/text.h"
#include "builder/access.h"
#include "builder/overview.h"
#include "connections/connection_changes.h"
#include "connections/connections.h"
#include "connections/schedules.h"
#include "definitions/whole_sight.h"
#include "provider/connection_check.h"
#include "provider/oauth_sign_in.h"
#include "sign_in/oauth_states.h"

namespace tavro::api {

namespace {

TokenCache& tokens(RouteCall& call) { return call.server.providers.connectors.tokens; }

std::string connection_or_default(const RouteCall& call) {
    return call.body.maybe_text("connection").value_or(kDefaultConnection);
}

// The account is the provider's data, which a person may be kept from whatever their rights.
void hide_unseen_account(Json& check, const RouteCall& call, Store& store) {
    if (call.requester.administrator() || check.is_null()) return;
    const auto connector = load_connector(store, call.body.text("connector"));
    if (!sees_connector_whole(Caller(store, *call.requester.person).sight(), connector)) check["account"] = nullptr;
}

Json save(RouteCall& call, Store& store) {
    const auto connector = call.body.text("connector");
    const ConnectionForm form{call.body.maybe_text("connection"), call.body.text("label"), call.body.object("values")};
    Json answer = connection_save(call.server.providers, store, connector, form, call.requester.actor(),
                                  call.server.stop.token());
    if (!form.values.empty()) builder_secrets_stored(store, call.server.builder_signal, connector);
    hide_unseen_account(answer["check"], call, store);
    return answer;
}

Json save_secrets(RouteCall& call, Store& store, const std::string& connector, const std::string& connection) {
    Json answer = connector_secrets_set(tokens(call), store, connector, connection, call.body.object("values"),
                                        call.requester.actor());
    builder_secrets_stored(store, call.server.builder_signal, connector);
    return answer;
}

Json check(RouteCall& call, Store& store) {
    // The person may have mended the account at the provider.
    record_sign_in_renewal(store, call.body.text("connector"), call.body.text("connection"), call.requester.actor());
    const auto snapshot = read_connection(store, call.body.text("connector"), call.body.text("connection"));
    Json answer = connection_check(call.server.providers, store, snapshot, call.server.stop.token());
    hide_unseen_account(answer, call, store);
    return answer;
}

Json remove(RouteCall& call, Store& store) {
    return connection_remove(tokens(call), store, call.body.text("connector"), call.body.text("connection"),
                             call.requester.actor());
}

Json make_default(RouteCall& call, Store& store) {
    return connection_set_default(store, call.body.text("connector"), call.body.text("connection"),
                                  call.requester.actor());
}

Json choose_connections(RouteCall& call, Store& store) {
    std::optional<std::vector<std::string>> connections;
    if (call.body.json("connections").is_array()) connections = call.body.texts("connections");
    return schedule_set_connections(store, call.body.text("connector"), call.body.text("stream"), connections,
                                    call.requester.actor());
}

Json switch_schedule(RouteCall& call, Store& store) {
    return schedule_set(store, {.connector = call.body.text("connector"),
                                .stream = call.body.text("stream"),
                                .enable = call.body.flag("enabled"),
                                .version = call.body.json("version"),
                                .actor = call.requester.actor()});
}

constexpr std::pair<std::string_view, Json (*)(RouteCall&, Store&)> kActions[] = {
    {"save", save},
    {"delete", remove},
    {"default", make_default},
    {"check", check},
    {"schedule", choose_connections},
    {"schedule_enable", switch_schedule},
};

Json connections_action(RouteCall& call, Store& store) {
    std::vector<std::string> names;
    for (const auto& [name, act] : kActions) {
        if (name == call.body.text("action")) return act(call, store);
        names.emplace_back(name);
    }
    throw Error("action: " + join(names, " | "));
}

net::Response callback_page(int status, std::string_view text) {
    return {.status = status,
            .headers = {{"content-type", "text/html; charset=utf-8"}, {"referrer-policy", "no-referrer"}},
            .body = fmt::format("<!doctype html><html lang=en><meta charset=utf-8><title>Tavro</title>"
                                "<body style=\"font:16px system-ui;margin:40px\"><p>{}</p>",
                                html_escape(text))};
}

}  // namespace

Answer connector_overview(RouteCall& call) { return connectors_overview_with_builds(tokens(call), *call.store); }

Answer local_connector_overview(RouteCall& call) {
    return connectors_overview_with_builds(tokens(call), local_store(call, call.query("workspace")));
}

Answer secrets_save(RouteCall& call) {
    return save_secrets(call, *call.store, call.path[0], connection_or_default(call));
}

Answer local_secrets_save(RouteCall& call) {
    Store& store = local_store(call, call.body.text("workspace"));
    const auto connector = call.body.text("connector");
    const auto connection = default_connection(*store_reader(store), connector);
    return save_secrets(call, store, connector, connection);
}

Answer connection_action(RouteCall& call) { return connections_action(call, *call.store); }

Answer local_connection_action(RouteCall& call) {
    return connections_action(call, local_store(call, call.body.text("workspace")));
}

Answer oauth_start(RouteCall& call) {
    return connector_oauth_start(*call.store, call.path[0], connection_or_default(call),
                                 oauth_redirect_uri(call.server.settings.public_base_url));
}

Answer oauth_callback(RouteCall& call) {
    auto& server = call.server;
    const OAuthCallback callback{.state = call.query("state"),
                                 .code = call.query("code"),
                                 .redirect_uri = oauth_redirect_uri(server.settings.public_base_url),
                                 .error = call.query("error"),
                                 .refusal = call.query("error_description")};
    const auto workspace_of = [&]() -> Store& {
        try {
            return server.registry.workspace(oauth_state_workspace(callback.state));
        } catch (const Error&) {
            // Strangers are not told which workspaces there are.
            throw Error(kUnknownAuthorizationLink);
        }
    };
    try {
        const auto outcome = connector_oauth_callback(server.providers, workspace_of(), callback, server.stop.token());
        if (outcome.next_link.empty()) return callback_page(200, outcome.sentence);
        auto onward = callback_page(303, "");
        onward.headers.add("location", outcome.next_link);
        return onward;
    } catch (const Error& error) {
        return callback_page(400, error.what());
    } catch (const std::exception& error) {
        spdlog::error("OAuth callback: {}", error.what());
        return callback_page(500, "internal error");
    }
}

}  // namespace tavro::api
