#include "guide/guide.h"

#include <gmock/gmock.h>

#include <set>

#include "base/text.h"
#include "mcp/tool_catalog.h"

namespace tavro {
namespace {

using testing::HasSubstr;
using testing::Not;

std::string guide(std::string_view topic, bool why_required = false) {
    return workspace_guide(topic, why_required).at("guide").get<std::string>();
}

TEST(Guide, StartsWithTheWorkOrder) {
    EXPECT_EQ(workspace_guide("", false).at("topic"), "start");
    EXPECT_THAT(guide(""),
                HasSubstr("when cut; `why` is optional on every call (one sentence, no personal data). Topics:"));
    EXPECT_THAT(guide("", true),
                HasSubstr("when cut; every call needs `why` (one sentence, no personal data). Topics:"));
}

TEST(Guide, AnUnknownTopicListsThem) {
    for (const std::string topic : {"start", "Sync", " sync", "{WHY_RULE}"}) {
        EXPECT_EQ(
            json_text(workspace_guide(topic, false)),
            R"({"error":"topic ')" + topic +
                R"(' unknown","topics":["modeling","questions","views","sql","connectors","publish","sync","sealed",)"
                R"("writes","files","rights","policies","anonymization","mcp"]})");
    }
}

// What stands in back quotes and looks like a tool of ours.
std::vector<std::string> tools_named_in(const std::string& text) {
    const std::set<std::string> subjects = {"workspace", "sql",    "table",  "connector", "connection", "outbox",
                                            "job",       "file",   "import", "question",  "view",       "check",
                                            "extension", "policy", "team",   "feedback"};
    const std::set<std::string> members = {"connection_in_key", "policy_columns"};
    std::vector<std::string> names;
    const auto pieces = split(text, '`');
    for (std::size_t i = 1; i < pieces.size(); i += 2) {
        const auto name = pieces[i].substr(0, pieces[i].find_first_not_of("abcdefghijklmnopqrstuvwxyz_"));
        const auto subject = name.substr(0, name.find('_'));
        if (subject != name && subjects.contains(subject) && !members.contains(name)) names.push_back(name);
    }
    return names;
}

TEST(Guide, NamesToolsThatExist) {
    const ToolCatalog catalog;
    std::size_t named = 0;
    Json topics = workspace_guide("?", false).at("topics");
    topics.push_back("");
    for (const std::string topic : topics) {
        EXPECT_THAT(guide(topic), Not(testing::ContainsRegex("[{][A-Z]"))) << "a place without its value";
        for (const std::string& name : tools_named_in(guide(topic))) {
            ++named;
            EXPECT_NE(catalog.find(name), nullptr) << topic << " names " << name;
        }
    }
    EXPECT_GT(named, 40u);
}

}  // namespace
}  // namespace tavro
