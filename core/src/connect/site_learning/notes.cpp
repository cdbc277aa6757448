// What an agent understood of a demonstration, which the companion shows to the person.

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/text.h"
#include "site_learning/site_learn.h"

namespace tavro {

namespace {

constexpr std::size_t kMostActions = 12;
constexpr std::string_view kStatuses[] = {"thinking", "understood", "building", "review", "tested", "blocked"};

NotedAction read_action(JsonView action, std::string_view earlier_status) {
    const auto name = action.text("name"), status = action.text("status");
    if (!is_snake_case(name, 40))
        throw Error(fmt::format("name '{}': lowercase letters, digits, _ (starts with a letter)", name));
    return {.name = name,
            .title = std::string(first_chars(action.maybe_text("title").value_or(name), 80)),
            .description = std::string(first_chars(action.text("description"), 200)),
            .status = std::ranges::count(kStatuses, status) > 0 ? status : std::string(earlier_status)};
}

void require_successful_try(const LearnSession& session, JsonView action) {
    const auto endpoint = action.text("endpoint");
    const auto proves = [&](const auto& tried) {
        return (endpoint.empty() || tried.first == endpoint) && tried.second / 100 == 2;
    };
    if (action.text("how") == "demonstrated" || std::ranges::any_of(session.tried, proves)) return;
    throw Error(fmt::format(
        R"('{}' cannot be "tested": no successful site_learn_try{} yet. A write you cannot try: how="demonstrated".)",
        action.text("name"), endpoint.empty() ? "" : fmt::format(" for endpoint '{}'", endpoint)));
}

std::vector<NotedAction> notes_with(const LearnSession& session, const Json& actions) {
    const bool done = session.phase == LearnPhase::done;
    if (!done && session.phase != LearnPhase::recording) throw Error("no demonstration to comment on");
    if (actions.empty() || actions.size() > kMostActions)
        throw Error("actions: 1 to 12 entries {name, title, description, status?}");
    auto notes = session.notes;
    for (JsonView action : actions) {
        const auto earlier = std::ranges::find(notes, action.text("name"), &NotedAction::name);
        auto note = read_action(action, earlier == notes.end() ? "understood" : earlier->status);
        if (done && note.status == "tested") require_successful_try(session, action);
        if (earlier != notes.end()) {
            *earlier = std::move(note);
        } else if (notes.size() < kMostActions) {
            notes.push_back(std::move(note));
        }
    }
    if (done && std::ranges::count(notes, "building", &NotedAction::status) > 1)
        throw Error("ONE action at a time: finish the first (tested or blocked), then start the next");
    return notes;
}

}  // namespace

Json site_learn_note(BrowserHub& hub, const std::string& person, const std::string& id, JsonView arguments) {
    LearnSession noted;
    hub.learn_sessions.change(person, id, [&](LearnSession& session) {
        session.notes = notes_with(session, arguments.list("actions"));
        noted = session;
    });
    Json names = Json::array(), items = Json::array();
    for (const auto& [name, title, description, status] : noted.notes) {
        names.push_back(name);
        // The companion expects `keep`, although no message lets the person switch it off.
        items.push_back(
            {{"name", name}, {"title", title}, {"description", description}, {"status", status}, {"keep", true}});
    }
    hub.hub_send(person, {{"t", "ui"}, {"session", id}, {"items", std::move(items)}});
    return {{"shown_to_the_person", std::move(names)},
            {"next", noted.phase == LearnPhase::recording ? "KEEP GOING: call site_learn_status again."
                                                          : "keep building: site_learn_try, then connector_define."}};
}

}  // namespace tavro
