/*
 * Reads members of a JSON object leniently: a member that is missing or of the wrong kind gives a
 * fallback instead of an error. Whole texts are parsed and then viewed, so the numbers arrive as
 * the parser keeps them. That matters for counts and ids, where 30 and 30.0 are treated
 * differently.
 */
#include "base/json_view.h"

#include <gmock/gmock.h>

namespace tavro {
namespace {

using testing::ElementsAre;

constexpr std::int64_t kMost = std::numeric_limits<std::int64_t>::max();

Json object_of(const std::string& value) { return *parse_json("{\"it\":" + value + "}"); }

TEST(JsonView, CountsAreWholeNumbersFromZeroUp) {
    struct Case {
        const char* value;
        std::int64_t count, id;
    };
    // The fallback of `count` is 50 and that of `id` is -1. Negative numbers are no counts, but
    // pass as ids. 18446744073709551615 still is an integer and is cut down to the largest signed
    // one as a count, yet is no id; one more no longer fits in 64 bits and counts as absent.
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
        const Json object = object_of(value);
        EXPECT_EQ(JsonView(object).count("it", 50), count) << value;
        EXPECT_EQ(JsonView(object).id("it"), id) << value;
    }
    // The third argument is an upper bound: 500 becomes 200, and is not replaced by the fallback
    // 50.
    for (const Json& large : {object_of("500"), object_of("18446744073709551615")})
        EXPECT_EQ(JsonView(large).count("it", 50, 200), 200);
}

TEST(JsonView, TheWrongKindCountsAsAbsent) {
    const Json sent =
        *parse_json(R"({"text":7,"flag":"false","list":{"a":1},"object":["a"],"mixed":["a",1,null,"b"]})");
    const JsonView args = sent;
    EXPECT_EQ(args.text("text"), "");
    EXPECT_EQ(args.maybe_text("text"), std::nullopt);
    EXPECT_TRUE(args.flag("flag", true));
    EXPECT_TRUE(args.list("list").empty());
    EXPECT_EQ(args.object("object"), Json::object());
    // Elements of another kind are left out, and the texts around them keep their order.
    EXPECT_THAT(args.texts("mixed"), ElementsAre("a", "b"));
    // `json` hands over the member whatever its kind.
    EXPECT_EQ(args.json("text"), 7);
    EXPECT_TRUE(args.json("missing").is_null());
}

TEST(JsonView, ArgumentsThatAreNoObjectHaveNoMembers) {
    for (const char* arguments : {"null", "[1]", "\"name\"", "3", "true"}) {
        const Json sent = *parse_json(arguments);
        const JsonView args = sent;
        EXPECT_EQ(args.text("name"), "") << arguments;
        EXPECT_EQ(args.count("limit", 9), 9) << arguments;
        // Looking into a missing member gives a view without members, so lookups can be chained.
        EXPECT_FALSE(args["auth"].has("kind")) << arguments;
    }
}

}  // namespace
}  // namespace tavro
