#include "guide/guide.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "base/version.h"
#include "embedded/changelog.h"
#include "embedded/guide.h"
#include "guide/auth_kinds.h"

namespace tavro {
namespace {

// The work order first, then the topics.
const std::vector<Section>& sections() {
    static const std::vector<Section> sections = read_sections(embedded::guide);
    return sections;
}

std::vector<std::string> topics() {
    std::vector<std::string> topics;
    for (std::size_t i = 1; i < sections().size(); ++i) topics.push_back(sections()[i].topic);
    return topics;
}

// Every kind of sign-in, each with a complete example.
std::string auth_examples() {
    std::vector<std::string> examples;
    for (const auto& row : kAuthKinds) examples.push_back(fmt::format("{} = {}", row.kind, row.fragment));
    return join(examples, " | ");
}

std::string filled(std::string text, bool why_required) {
    const std::pair<std::string_view, std::string> places[] = {
        {"{WHY_RULE}", why_required ? "every call needs `why` (one sentence, no personal data)"
                                    : "`why` is optional on every call (one sentence, no personal data)"},
        {"{TOPICS}", join(topics(), ", ")},
        {"{AUTH_KINDS}", auth_examples()}};
    for (const auto& [place, value] : places) text = replace_all(text, place, value);
    return text;
}

}  // namespace

Json workspace_guide(std::string_view topic, bool why_required) {
    const auto section = topic.empty() ? sections().begin()
                                       : std::find_if(sections().begin() + 1, sections().end(),
                                                      [&](const Section& section) { return section.topic == topic; });
    if (section == sections().end()) return {{"error", fmt::format("topic '{}' unknown", topic)}, {"topics", topics()}};
    return {{"topic", section->topic}, {"guide", filled(section->text, why_required)}};
}

Json changelog() {
    return {{"release", kVersion}, {"engine", "core"}, {"changes", parse_json(embedded::changelog).value()}};
}

std::vector<Section> read_sections(std::string_view file) {
    std::vector<Section> sections;
    for (const std::string& line : split(file, '\n')) {
        if (line.starts_with("# ")) {
            sections.push_back({line.substr(2), ""});
        } else {
            sections.back().text += line + "\n";
        }
    }
    for (Section& section : sections) section.text = fold_space(section.text);
    return sections;
}

}  // namespace tavro
