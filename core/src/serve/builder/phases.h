#pragma once

#include <algorithm>
#include <string_view>

namespace tavro {

// Where a builder session stands. In a phase the agent has a task, or the person is waited for, or all is done.
struct BuilderPhase {
    std::string_view name;
    std::string_view step;         // the label under which the screen shows it
    std::string_view status_line;  // for the person, with the places ${name} and ${current}
    std::string_view task;         // the kind of the agent's task and of its report; empty without one
    std::string_view waiting_for = "the person";

    bool is_agents_turn() const { return !task.empty(); }
};

// clang-format off
inline constexpr BuilderPhase kBuilderPhases[] = {
    {"docs", "Documentation", "Looking for the documentation of ${name}", "docs"},
    {"auth_methods", "Authentication", "Looking at the ways to authenticate in the documentation", "auth_methods"},
    {"auth_choice", "Authentication", "How do you want to authenticate with ${name}?", "",
     "the person to choose how to authenticate"},
    {"entities", "What to bring in", "Looking at what can be brought in", "entities"},
    {"entity_choice", "What to bring in", "Choose what you want to bring in", "",
     "the person to choose what to bring in"},
    {"build", "Building", "Working on ${current}", "entity"},
    {"secrets", "Connect", "Connect: type your access", "", "the person to type the secrets in the screen"},
    {"verify", "Check", "Checking the connection", "verify"},
    {"browser", "Browser", "Get your browser ready", "",
     "the person to connect their browser in the screen and open the site"},
    {"learn", "Show the site", "Show me ${name} once", "learn"},
    {"site_build", "Building", "Building the connector from what you showed", "site_build"},
    {"done", "", "Done", ""},
};
// clang-format on

// A name that is no phase, as in a damaged state, gives one in which nobody has anything to do.
inline BuilderPhase builder_phase(std::string_view name) {
    const auto found = std::ranges::find(kBuilderPhases, name, &BuilderPhase::name);
    return found == std::end(kBuilderPhases) ? BuilderPhase{} : *found;
}

}  // namespace tavro
