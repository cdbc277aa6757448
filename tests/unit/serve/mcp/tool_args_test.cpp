#include "mcp/tool_args.h"

#include <gmock/gmock.h>

namespace tavro {
namespace {

using testing::ElementsAre;

constexpr std::int64_t kMost = std::numeric_limits<std::int64_t>::max();

ToolArgs args_of(const std::string& value) { return ToolArgs(*parse_json("{\"it\":" + value + "}")); }

TEST(ToolArgs, CountsAreWholeNumbersFromZeroUp) {
    struct Case {
        const char* value;
        std::int64_t count, id;
    };
    for (const auto& [value, count, id] : std::initializer_list<Case>{
             {"30", 30, 30},
             {"0", 0, 0},
             {"-1", 50, -1},
             {"-7", 50, -7},
             {"2.5", 50, -1},
             {"30.0", 50, -1},
             {"3e1", 50, -1},
             {"\"30\"", 50, -1},
             {"null", 50, -1},
             {"[30]", 50, -1},
             {"9223372036854775807", kMost, kMost},
             {"18446744073709551615", kMost, -1},
             {"18446744073709551616", 50, -1},
         }) {
        EXPECT_EQ(args_of(value).count("it", 50), count) << value;
        EXPECT_EQ(args_of(value).id("it"), id) << value;
    }
    EXPECT_EQ(args_of("500").count("it", 50, 200), 200);
    EXPECT_EQ(args_of("18446744073709551615").count("it", 50, 200), 200);
}

TEST(ToolArgs, TheWrongKindCountsAsAbsent) {
    const ToolArgs args(
        *parse_json(R"({"text":7,"flag":"false","list":{"a":1},"object":["a"],"mixed":["a",1,null,"b"]})"));
    EXPECT_EQ(args.text("text"), "");
    EXPECT_EQ(args.maybe_text("text"), std::nullopt);
    EXPECT_TRUE(args.flag("flag", true));
    EXPECT_TRUE(args.list("list").empty());
    EXPECT_EQ(args.object("object"), Json::object());
    EXPECT_THAT(args.texts("mixed"), ElementsAre("a", "b"));
    EXPECT_EQ(args.json("text"), 7);
    EXPECT_TRUE(args.json("missing").is_null());
}

TEST(ToolArgs, ArgumentsThatAreNoObjectHaveNoMembers) {
    for (const char* arguments : {"null", "[1]", "\"name\"", "3", "true"}) {
        const ToolArgs args(*parse_json(arguments));
        EXPECT_EQ(args.text("name"), "") << arguments;
        EXPECT_EQ(args.count("limit", 9), 9) << arguments;
        EXPECT_EQ(json_text(args.with("record", true).json()), R"({"record":true})") << arguments;
    }
}

TEST(ToolArgs, WithReplacesWhatTheCallerSent) {
    const ToolArgs sent(*parse_json(R"({"shape":"rows","name":"revenue"})"));
    EXPECT_EQ(json_text(sent.with("shape", "number").json()), R"({"shape":"number","name":"revenue"})");
    EXPECT_EQ(sent.text("shape"), "rows");
}

}  // namespace
}  // namespace tavro
