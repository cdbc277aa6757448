/*
 * Opens a builder session: checks the arguments, builds the first state, stores the session and
 * answers with its first step. A session either creates a connector, under a name still free, or
 * modifies an existing one that the caller must be allowed to see whole. The arguments are checked
 * in `new_session`, before the icon is looked up or anything is stored, so a call refused there
 * leaves no session behind.
 */
#include <fmt/format.h>

#include "base/crypto.h"
#include "base/error.h"
#include "base/text.h"
#include "builder/builder.h"
#include "builder/built_connector.h"
#include "builder/turns.h"
#include "definitions/whole_sight.h"
#include "favicon/icon_formats.h"
#include "favicon/site_icons.h"
#include "net/url.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestConnectorName = 40, kMostWanted = 20;

std::string tool_name(JsonView arguments) {
    std::string name(trim(arguments.text("name")));
    if (const auto length = char_count(name); length < 2 || length > 60) {
        throw Error(
            "`name`: the exact name of the tool as its editor writes it (for example `HubSpot`), 2 to 60 characters");
    }
    return name;
}

std::string main_domain(JsonView arguments) {
    const auto given = net::without_trailing_slashes(lower(trim(arguments.text("domain"))));
    std::string_view domain = given;
    for (const std::string_view scheme : {"https://", "http://"}) {
        while (domain.starts_with(scheme)) domain.remove_prefix(scheme.size());
    }
    if (!valid_dns_name(domain)) {
        throw Error(
            "`domain`: the main website of the tool, a DNS name such as `example.com` (no address with a path, no IP, "
            "no port)");
    }
    return std::string(domain);
}

void check_mode_and_source(std::string_view mode, std::string_view source) {
    if (mode != "create" && mode != "modify") throw Error("`mode` is create or modify");
    if (source != "api" && source != "site") {
        throw Error(
            "`source` is api (the tool has an API, the default) or site (a website with no API: the person shows it "
            "once in their own browser)");
    }
    // The combination is checked last, when both values are known to be valid.
    if (source == "site" && mode == "modify") throw Error("`source` site creates a connector: it cannot modify one");
}

std::string builder_connector_slug(std::string_view name) {
    auto slug = ascii_words(name);
    // Digits and `_` sort before `a`: a slug `3cx` becomes `c_3cx`. The cut comes after the
    // prefix, so the result keeps within 40 characters.
    if (slug.empty() || slug.front() < 'a') slug.insert(0, "c_");
    return slug.substr(0, kLongestConnectorName);
}

std::string free_connector_name(Store& store, JsonView arguments, std::string_view tool) {
    auto name = arguments.maybe_text("connector").value_or(builder_connector_slug(tool));
    // Tests a derived name as well as a given one. The characters allowed are ASCII, so `size()`
    // counts characters.
    if (!is_connector_name(name) || name.size() > kLongestConnectorName)
        throw Error("`connector`: a-z, 0-9 and _, starts with a letter, 40 characters at most");
    // A connector whose stored definition is damaged does not block its name, since
    // `built_connector` gives nothing for it.
    if (built_connector(*store_reader(store), name)) {
        throw Error(
            fmt::format("a connector named '{0}' already exists: use mode='modify' with connector='{0}' to change it, "
                        "or give another `connector` name",
                        name));
    }
    return name;
}

Connector connector_to_modify(const BuilderCall& call, std::string_view name) {
    if (name.empty()) throw Error("`connector`: the name of the connector to modify (connector_list shows them)");
    auto connector = load_connector(call.caller.store, name);
    // Loading alone is not enough: a caller who may not see the whole definition is refused.
    require_connector_whole(definition_sight(call.caller), connector);
    return connector;
}

Json first_state(std::string_view source, JsonView arguments) {
    Json wanted = Json::array();
    for (const auto& text : arguments.texts("wanted")) {
        // Blank wishes are skipped and do not count; those after the twentieth are dropped without
        // an error.
        if (!is_blank(text) && wanted.size() < kMostWanted) wanted.push_back(trim(text));
    }
    // A site starts in `browser`, where the person first gets their browser ready, an API in
    // `docs`. `saved_streams` is not among the keys, because `define` takes its presence to mean
    // that this session may replace an existing connector.
    return {{"phase", source == "site" ? "browser" : "docs"},
            {"source", source},
            {"auth_methods", Json::array()},
            {"auth_choice", nullptr},
            {"entities", Json::array()},
            {"entity_choice", Json::array()},
            {"queue", Json::array()},
            {"current", nullptr},
            {"entity_status", Json::object()},
            {"verify", nullptr},
            {"wanted", std::move(wanted)},
            {"log", Json::array()},
            {"paused", false}};
}

BuilderSession new_session(const BuilderCall& call, JsonView arguments) {
    // The connector is still the raw argument here: `modify` looks it up by that name, `create`
    // puts a checked or derived name in its place.
    BuilderSession session{.id = random_hex(6),
                           .mode = arguments.maybe_text("mode").value_or("create"),
                           .connector = arguments.text("connector"),
                           .name = tool_name(arguments),
                           .domain = main_domain(arguments),
                           .created_by = call.caller.person.email};
    const auto source = arguments.maybe_text("source").value_or("api");
    check_mode_and_source(session.mode, source);
    session.state = first_state(source, arguments);
    if (source == "site") session.log("Waiting for the person to connect their browser");
    if (session.modifies()) {
        const auto connector = connector_to_modify(call, session.connector);
        // Fills the sign-in choice in advance, as the connector already has its own.
        session.state["auth_choice"] = {{"kind", "(unchanged)"}, {"label", "Keeping the current authentication"}};
        session.state["existing_streams"] = stream_names(connector.spec);
        session.log("Opened to modify " + session.connector);
    } else {
        session.connector = free_connector_name(call.caller.store, arguments, session.name);
        session.log("Opened to create the connector for " + session.name);
    }
    return session;
}

}  // namespace

Json builder_open(const BuilderCall& call, JsonView arguments) {
    auto session = new_session(call, arguments);
    // Looked up before the session is stored, so the stored session already has it. A site without
    // an icon is no error and shows as `logo_found` false.
    session.logo = call.icons.favicon_for_domain(session.domain);
    builder_session_create(call, session);
    record_audit(call.caller.store, call.caller.person.email, "connector_builder_open", "ok",
                 session.connector + " " + session.mode);

    auto answer = builder_next_step(call.caller.store, session);
    answer["connector"] = session.connector;
    answer["title"] = session.modifies() ? "Modifying the connector " + session.connector
                                         : "Creating the connector for " + session.name;
    answer["logo_found"] = session.logo.has_value();
    if (session.is_in("browser")) {
        answer["message"] =
            "The person is getting their browser ready in the screen (the Tavro Companion extension, then the sign-in "
            "to the site). Write nothing: call connector_builder_step again with this session; it answers when there "
            "is something to do.";
    }
    answer["screen"] =
        "Where the chat program shows MCP Apps, the person sees a screen that follows this session. Do not describe "
        "it: just do each task and call connector_builder_step with the result. Where no screen opens, the tasks tell "
        "you what to ask the person in the chat.";
    return answer;
}

}  // namespace tavro
