#include "guide/guide.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "base/text.h"
#include "embedded/guide.h"
#include "guide/sections.h"

namespace tavro {
namespace {

// The work order first, then the topics.
const std::vector<Section>& sections() {
    static const std::vector<Section> sections = read_sections(embedded::guide);
    return sections;
}

Json unknown_topic(std::string_view topic) {
    Json topics = Json::array();
    for (std::size_t i = 1; i < sections().size(); ++i) topics.push_back(sections()[i].topic);
    return {{"error", fmt::format("topic '{}' unknown", topic)}, {"topics", std::move(topics)}};
}

}  // namespace

Json workspace_guide(std::string_view topic, bool why_required) {
    const auto section = topic.empty() ? sections().begin()
                                       : std::find_if(sections().begin() + 1, sections().end(),
                                                      [&](const Section& section) { return section.topic == topic; });
    if (section == sections().end()) return unknown_topic(topic);
    const auto why_rule = why_required ? "every call needs `why` (one sentence, no personal data)"
                                       : "`why` is optional on every call (one sentence, no personal data)";
    return {{"topic", section->topic}, {"guide", replace_all(section->text, "{WHY_RULE}", why_rule)}};
}

}  // namespace tavro
