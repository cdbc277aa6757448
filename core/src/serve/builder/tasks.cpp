/*
 * Writes the answer that tells the agent what comes next: a task, a wait for the person, or the
 * end. For a task, session.task() names a row of kTasks; the row's function collects the values
 * that this kind needs, builder_task_text adds the common ones, and together they fill the title,
 * the instructions and the shape of the report. The same word therefore ties together the row, the
 * builder_text entry and the kind that the agent reports. The session is read here and never
 * changed.
 */
#include "builder/turns.h"

#include <fmt/format.h>

#include "base/text.h"
#include "builder/built_connector.h"
#include "builder/texts.h"
#include "connections/secrets.h"
#include "guide/guide.h"

namespace tavro {

namespace {

std::string place_of_secrets(const BuilderSession& session) { return session.lacks_screen() ? "console" : "screen"; }

TextValues docs_values(db::Connection& db, const BuilderSession& session) {
    // A new connector needs no extra sentence, so the placeholder is filled with nothing. The
    // sentence for an existing one brings its own leading space.
    if (!session.modifies()) return {{"modify", ""}};
    const auto connector = built_connector(db, session.connector);
    const auto recorded = connector ? connector->spec.docs_url : std::nullopt;
    return {{"modify", " " + builder_text("docs_of_existing", {{"connector", session.connector},
                                                               {"recorded", recorded.value_or("not recorded")}})}};
}

TextValues auth_methods_values(db::Connection&, const BuilderSession&) {
    std::vector<std::string> names, lines;
    for (const auto& row : kAuthKinds) {
        names.emplace_back(row.kind);
        lines.push_back(fmt::format("{} = {}", row.kind, row.description));
    }
    // kind_names ends up inside a quoted string of the report's shape, which is parsed as JSON
    // after filling, so a kind must hold no quote or backslash.
    return {{"kind_names", join(names, "|")}, {"kinds", join(lines, " | ")}};
}

TextValues auth_choice_values(db::Connection&, const BuilderSession& session) {
    std::vector<std::string> methods;
    for (JsonView method : session.view().list("auth_methods")) {
        const auto scopes = method.texts("scopes");
        // The number is the list's size before the addition, so it starts at 0 and matches the
        // `index` that the report asks for.
        methods.push_back(fmt::format("{} = {} ({} {}{})", methods.size(), method.text("label"),
                                      method.text("how_to_get_summary"), method.text("how_to_get_url"),
                                      scopes.empty() ? "" : ", with the permissions " + join(scopes, ", ")));
    }
    return {{"methods", join(methods, " | ")}};
}

TextValues entity_choice_values(db::Connection&, const BuilderSession& session) {
    std::vector<std::string> entities;
    for (JsonView entity : session.view().list("entities"))
        entities.push_back(fmt::format("{} ({})", entity.text("name"), entity.text("description")));
    const auto preselected = session.view().texts("preselected");
    // Names the wishes that take_entities found among the reported entities; a wish without a
    // match is not mentioned.
    const auto wanted = preselected.empty() ? "" : " They already said they want: " + join(preselected, ", ") + ".";
    return {{"entities", join(entities, " | ")}, {"wanted", wanted}};
}

TextValues secrets_values(db::Connection& db, const BuilderSession& session) {
    std::vector<std::string> labels;
    if (const auto connector = built_connector(db, session.connector))
        for (const auto& secret : connector->spec.secrets) labels.push_back(secret.label.value_or(secret.name));
    const auto help = session.view()["auth_choice"].maybe_text("how_to_get_url");
    // The session can come back to this task after a failed check; the stored result of that check
    // tells the two cases apart.
    const bool is_refused = session.view()["verify"].text("status") == "failed";
    const auto reason = is_refused ? session.name + " refused the access that was typed, so it is typed again."
                                   : "The access to " + session.name + " is still needed.";
    return {{"reason", reason},
            {"labels", join(labels, ", ")},
            {"help", help ? " They find out how to get it at " + *help + "." : ""}};
}

TextValues entities_values(db::Connection&, const BuilderSession& session) {
    const auto built = session.view().texts("existing_streams"), wanted = session.view().texts("wanted");
    // Each default just closes what the instructions have opened, a bracket or a sentence. A list
    // that is not empty puts in a longer ending that starts with the same sign: with contacts and
    // deals built, `built` becomes `). Already built, do not list them again: contacts, deals`.
    TextValues values = {{"built", ")"}, {"wanted", "."}};
    if (!built.empty()) values["built"] = "). Already built, do not list them again: " + join(built, ", ");
    if (!wanted.empty())
        values["wanted"] =
            fmt::format(". The person already said they want: {}. Include them first.", join(wanted, ", "));
    return values;
}

// The first stream of a new connector comes with its definition.
std::string how_to_save_stream(db::Connection& db, const BuilderSession& session) {
    const auto connector = built_connector(db, session.connector);
    // This test has to come first: an existing stream has a text of its own, and the next test
    // would catch it too, as its connector exists.
    if (connector && find_stream(connector->spec, session.view().text("current")))
        return builder_text("existing_stream", {{"connector", session.connector}});
    // A session that modifies gets this text even when its connector is not found, so it is never
    // told to define a new one.
    if (connector || session.modifies()) return builder_text("further_stream", {{"connector", session.connector}});
    const auto choice = session.view()["auth_choice"];
    // Without a recorded choice the kind falls back to `token`, which then serves as the label
    // too. A kind without a row gets the hint for no authentication.
    const auto kind = choice.maybe_text("kind").value_or("token");
    const auto* row = find_auth_kind(kind);
    return builder_text("first_stream", {{"connector", session.connector},
                                         {"label", choice.maybe_text("label").value_or(kind)},
                                         {"hint", std::string(row ? row->fragment : "auth {kind:'none'}")},
                                         {"place", place_of_secrets(session)}});
}

TextValues entity_values(db::Connection& db, const BuilderSession& session) {
    const auto* others = session.view().list("entity_choice").size() > 1
                             ? " The other chosen entities come after this one: the server will give them one by one."
                             : "";
    return {{"how", how_to_save_stream(db, session)},
            {"table", entity_table(session.connector, session.view().text("current"))},
            {"others", others}};
}

// The person's sign-in at the provider comes after the secrets, and outside the screen.
std::string missing_sign_in(db::Connection& db, const BuilderSession& session) {
    const auto connector = built_connector(db, session.connector);
    // An empty text means that nothing needs to be said: there is no connector, it needs no
    // authorization, or the sign-in is already stored.
    if (!connector || !needs_authorization(connector->spec)) return "";
    if (holds_sign_in(builder_secrets(db, session.connector))) return "";
    return " " + builder_text("sign_in_missing", {{"name", session.name}, {"connector", session.connector}});
}

TextValues verify_values(db::Connection& db, const BuilderSession& session) {
    return {{"streams", join(session.built_streams(), ", ")}, {"sign_in", missing_sign_in(db, session)}};
}

// For tasks whose texts need no more than the common values. The pointer in the table is called
// without a test, so a row cannot leave it out.
TextValues no_values(db::Connection&, const BuilderSession&) { return {}; }

struct TaskKind {
    std::string_view kind;  // also the heading of its instructions
    std::string_view title;
    std::string_view result;  // the shape of its report; null when it ends without one
    TextValues (*values)(db::Connection&, const BuilderSession&);
};
// The kinds have to cover what BuilderSession::task can give, including the names of phases that
// are asked about in the chat. Each result must be valid JSON once its placeholders are filled.
// The first shape has the delimiter `json` because its text contains a closing bracket followed by
// a quote, which would end a plain raw string.
constexpr TaskKind kTasks[] = {
    {"docs", "Find the documentation",
     R"json({"docs_url": "https://… (the API documentation)", "api_base_url": "https://… (where the API answers)",
         "version": "the version or date the documentation shows", "note": "one sentence"})json",
     docs_values},
    {"auth_methods", "Find the ways to authenticate",
     R"({"methods": [{"kind": "${kind_names}", "label": "string", "how_to_get_url": "https://…",
                      "how_to_get_summary": "string", "scopes": ["string"], "notes": "string"}]})",
     auth_methods_values},
    {"auth_choice", "Ask how to authenticate", R"({"index": 0})", auth_choice_values},
    {"entities", "List what can be brought in",
     R"({"entities": [{"name": "string", "label": "string", "description": "string", "docs_url": "https://…"}]})",
     entities_values},
    {"entity_choice", "Ask what to bring in", R"({"names": ["names from this list"]})", entity_choice_values},
    {"entity", "Build the stream for ${current}",
     R"({"entity": "${current}", "status": "done|failed", "stream": "${current}", "table": "${table}",
         "unmapped": [{"property": "string", "reason": "string"}],
         "note": "one sentence: what it brings, or why it failed"})",
     entity_values},
    {"secrets", "Ask for the access", "null", secrets_values},
    {"verify", "Check the connection with the real secrets",
     R"({"status": "ok|partial|failed", "streams": [{"stream": "string", "status": "ok|failed", "note": "string"}],
         "note": "one sentence"})",
     verify_values},
    {"browser", "Have the person show the site", "null", no_values},
    {"learn", "Watch the person use the site", R"({"note": "one sentence: what the person showed"})", no_values},
    {"site_build", "Build the connector from what was shown",
     R"({"streams": ["names of the streams you built"], "note": "one sentence: what it brings"})", no_values},
};

// The session has a task.
Json builder_task_text(db::Connection& db, const BuilderSession& session) {
    const auto& task = *std::ranges::find(kTasks, session.task(), &TaskKind::kind);
    const auto api = session.view().maybe_text("api_base_url");
    const auto current = session.view().text("current");
    auto values = task.values(db, session);
    // insert leaves a key that is already there, so a value from the task's own function would win
    // over a common one. `api` is half a sentence that vanishes when no base address was recorded.
    values.insert({{"name", session.name},
                   {"domain", session.domain},
                   {"docs_url", session.docs_url},
                   {"api", api ? "; the API answers at " + *api : ""},
                   {"connector", session.connector},
                   {"current", current},
                   {"place", place_of_secrets(session)}});
    Json text = {{"kind", task.kind}, {"title", filled_text(task.title, values)}};
    if (task.kind == "entity") text.update({{"entity", current}, {"ways_to_act", builder_text("ways_to_act")}});
    text["instructions"] = builder_text(task.kind, values);
    // Parsed so that the agent gets the shape as an object and not as quoted text; a filled text
    // that is not JSON makes value() throw. For `secrets` and `browser` it is null, and the task
    // goes out without a `report`.
    const Json result = parse_json(filled_text(task.result, values)).value();
    if (!result.is_null()) text["report"] = {{"kind", task.kind}, {"result", result}};
    return text;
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
    // Tested first, as a finished session gets neither a task nor a next call.
    if (session.is_in("done")) {
        step["status"] = "done";
        // A check that ended `partial` or `failed`, or was never stored, counts as unsure.
        const bool is_checked = session.view()["verify"].text("status") == "ok";
        const auto result = builder_text(is_checked ? "built_and_checked" : "built_and_unsure");
        if (!message) step["message"] = builder_text("closing", {{"result", result}, {"connector", session.connector}});
        return step;
    }
    // builder_task_text needs a task, and this test makes sure that there is one.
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
