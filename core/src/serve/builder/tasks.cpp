#include "builder/tasks.h"

#include <fmt/format.h>

#include "base/text.h"
#include "builder/built_connector.h"
#include "builder/texts.h"
#include "connections/secrets.h"
#include "guide/auth_kinds.h"

namespace tavro {

namespace {

// What a task holds beside its kind.
struct Task {
    Json heading;  // its title, and what else stands before the instructions
    TextValues values;
    Json result;  // the shape of its report; null when it ends without one
};

std::string place_of_secrets(const BuilderSession& session) { return session.lacks_screen() ? "console" : "screen"; }

Task docs_task(db::Connection& db, const BuilderSession& session) {
    std::string modify;
    if (session.modifies()) {
        const auto connector = built_connector(db, session.connector);
        const auto recorded = connector ? connector->spec.docs_url : std::nullopt;
        modify = " " + builder_text("docs_of_existing", {{"connector", session.connector},
                                                         {"recorded", recorded.value_or("not recorded")}});
    }
    return {{{"title", "Find the documentation"}},
            {{"modify", modify}},
            {{"docs_url", "https://… (the API documentation)"},
             {"api_base_url", "https://… (where the API answers)"},
             {"version", "the version or date the documentation shows"},
             {"note", "one sentence"}}};
}

Task auth_methods_task(db::Connection&, const BuilderSession&) {
    std::vector<std::string> kinds, lines;
    for (const auto& row : kAuthKinds) {
        kinds.emplace_back(row.kind);
        lines.push_back(fmt::format("{} = {}", row.kind, row.description));
    }
    const Json method = {{"kind", join(kinds, "|")},          {"label", "string"},
                         {"how_to_get_url", "https://…"},     {"how_to_get_summary", "string"},
                         {"scopes", Json::array({"string"})}, {"notes", "string"}};
    return {{{"title", "Find the ways to authenticate"}},
            {{"kinds", join(lines, " | ")}},
            {{"methods", Json::array({method})}}};
}

Task auth_choice_task(db::Connection&, const BuilderSession& session) {
    std::vector<std::string> methods;
    for (JsonView method : session.view().list("auth_methods")) {
        const auto scopes = method.texts("scopes");
        methods.push_back(fmt::format("{} = {} ({} {}{})", methods.size(), method.text("label"),
                                      method.text("how_to_get_summary"), method.text("how_to_get_url"),
                                      scopes.empty() ? "" : ", with the permissions " + join(scopes, ", ")));
    }
    return {{{"title", "Ask how to authenticate"}}, {{"methods", join(methods, " | ")}}, {{"index", 0}}};
}

Task entity_choice_task(db::Connection&, const BuilderSession& session) {
    std::vector<std::string> entities;
    for (JsonView entity : session.view().list("entities"))
        entities.push_back(fmt::format("{} ({})", entity.text("name"), entity.text("description")));
    const auto preselected = session.view().texts("preselected");
    const auto wanted = preselected.empty() ? "" : " They already said they want: " + join(preselected, ", ") + ".";
    return {{{"title", "Ask what to bring in"}},
            {{"entities", join(entities, " | ")}, {"wanted", wanted}},
            {{"names", Json::array({"names from this list"})}}};
}

Task secrets_task(db::Connection& db, const BuilderSession& session) {
    std::vector<std::string> labels;
    if (const auto connector = built_connector(db, session.connector))
        for (const auto& secret : connector->spec.secrets) labels.push_back(secret.label.value_or(secret.name));
    const auto help = session.view()["auth_choice"].maybe_text("how_to_get_url");
    const bool is_refused = session.view()["verify"].text("status") == "failed";
    const auto reason = is_refused ? session.name + " refused the access that was typed, so it is typed again."
                                   : "The access to " + session.name + " is still needed.";
    return {{{"title", "Ask for the access"}},
            {{"reason", reason},
             {"labels", join(labels, ", ")},
             {"help", help ? " They find out how to get it at " + *help + "." : ""}},
            nullptr};
}

Task browser_task(db::Connection&, const BuilderSession&) {
    return {{{"title", "Have the person show the site"}}, {}, nullptr};
}

Task entities_task(db::Connection&, const BuilderSession& session) {
    const auto built = session.view().texts("existing_streams"), wanted = session.view().texts("wanted");
    TextValues values = {{"built", ")"}, {"wanted", "."}};
    if (!built.empty()) values["built"] = "). Already built, do not list them again: " + join(built, ", ");
    if (!wanted.empty())
        values["wanted"] =
            fmt::format(". The person already said they want: {}. Include them first.", join(wanted, ", "));
    const Json entity = {{"name", "string"}, {"label", "string"}, {"description", "string"}, {"docs_url", "https://…"}};
    return {{{"title", "List what can be brought in"}}, std::move(values), {{"entities", Json::array({entity})}}};
}

// The first stream of a new connector comes with its definition.
std::string how_to_save_stream(db::Connection& db, const BuilderSession& session) {
    const auto connector = built_connector(db, session.connector);
    if (connector && find_stream(connector->spec, session.view().text("current")))
        return builder_text("existing_stream", {{"connector", session.connector}});
    if (connector || session.modifies()) return builder_text("further_stream", {{"connector", session.connector}});
    const auto choice = session.view()["auth_choice"];
    const auto kind = choice.maybe_text("kind").value_or("token");
    const auto* row = find_auth_kind(kind);
    return builder_text("first_stream", {{"connector", session.connector},
                                         {"label", choice.maybe_text("label").value_or(kind)},
                                         {"hint", std::string(row ? row->fragment : "auth {kind:'none'}")},
                                         {"place", place_of_secrets(session)}});
}

Task entity_task(db::Connection& db, const BuilderSession& session) {
    const auto current = session.view().text("current");
    const auto table = entity_table(session.connector, current);
    const auto* others = session.view().list("entity_choice").size() > 1
                             ? " The other chosen entities come after this one: the server will give them one by one."
                             : "";
    const Json unmapped = {{"property", "string"}, {"reason", "string"}};
    return {{{"title", "Build the stream for " + current},
             {"entity", current},
             {"ways_to_act", builder_text("ways_to_act")}},
            {{"how", how_to_save_stream(db, session)}, {"current", current}, {"table", table}, {"others", others}},
            {{"entity", current},
             {"status", "done|failed"},
             {"stream", current},
             {"table", table},
             {"unmapped", Json::array({unmapped})},
             {"note", "one sentence: what it brings, or why it failed"}}};
}

// The person's sign-in at the provider comes after the secrets, and outside the screen.
std::string missing_sign_in(db::Connection& db, const BuilderSession& session) {
    const auto connector = built_connector(db, session.connector);
    if (!connector || !needs_authorization(connector->spec)) return "";
    if (holds_sign_in(builder_secrets(db, session.connector))) return "";
    return " " + builder_text("sign_in_missing", {{"name", session.name}, {"connector", session.connector}});
}

Task verify_task(db::Connection& db, const BuilderSession& session) {
    const Json stream = {{"stream", "string"}, {"status", "ok|failed"}, {"note", "string"}};
    return {{{"title", "Check the connection with the real secrets"}},
            {{"streams", join(session.built_streams(), ", ")}, {"sign_in", missing_sign_in(db, session)}},
            {{"status", "ok|partial|failed"}, {"streams", Json::array({stream})}, {"note", "one sentence"}}};
}

Task learn_task(db::Connection&, const BuilderSession&) {
    return {{{"title", "Watch the person use the site"}}, {}, {{"note", "one sentence: what the person showed"}}};
}

Task site_build_task(db::Connection&, const BuilderSession&) {
    return {{{"title", "Build the connector from what was shown"}},
            {},
            {{"streams", Json::array({"names of the streams you built"})}, {"note", "one sentence: what it brings"}}};
}

struct TaskKind {
    std::string_view kind;  // also the heading of its instructions
    Task (*make)(db::Connection&, const BuilderSession&);
};

constexpr TaskKind kTasks[] = {
    {"docs", docs_task},
    {"auth_methods", auth_methods_task},
    {"auth_choice", auth_choice_task},
    {"entities", entities_task},
    {"entity_choice", entity_choice_task},
    {"entity", entity_task},
    {"secrets", secrets_task},
    {"verify", verify_task},
    {"browser", browser_task},
    {"learn", learn_task},
    {"site_build", site_build_task},
};

// The session has a task.
Json builder_task_text(db::Connection& db, const BuilderSession& session) {
    const auto kind = session.task();
    auto [heading, values, result] = std::ranges::find(kTasks, kind, &TaskKind::kind)->make(db, session);
    const auto api = session.view().maybe_text("api_base_url");
    values.insert({{"name", session.name},
                   {"domain", session.domain},
                   {"docs_url", session.docs_url},
                   {"api", api ? "; the API answers at " + *api : ""},
                   {"connector", session.connector},
                   {"place", place_of_secrets(session)}});
    Json task = {{"kind", kind}};
    task.update(heading);
    task["instructions"] = builder_text(kind, values);
    if (!result.is_null()) task["report"] = {{"kind", kind}, {"result", std::move(result)}};
    return task;
}

}  // namespace

Json builder_next_call(const BuilderSession& session) {
    return {{"tool", "connector_builder_step"},
            {"arguments", {{"session", session.id}}},
            {"with_report",
             "pass `report` = {kind: <the task kind>, result: <what the task asks>} when you have the result"}};
}

Json builder_next_step(Store& store, const BuilderSession& session, const std::optional<std::string>& message) {
    Json step = {{"session", session.id}};
    if (message) step["message"] = *message;
    if (session.is_in("done")) {
        step["status"] = "done";
        const bool is_checked = session.view()["verify"].text("status") == "ok";
        const auto result = builder_text(is_checked ? "built_and_checked" : "built_and_unsure");
        if (!message) step["message"] = builder_text("closing", {{"result", result}, {"connector", session.connector}});
        return step;
    }
    if (!session.task().empty()) {
        step["status"] = "task";
        step["task"] = builder_task_text(*store_reader(store), session);
    } else {
        step["status"] = "waiting";
        step["waiting_for"] = session.phase().waiting_for;
    }
    step["next"] = builder_next_call(session);
    return step;
}

}  // namespace tavro
