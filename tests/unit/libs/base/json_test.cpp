#include "base/json.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "support/computing_time.h"

namespace tavro {
namespace {

// The compact form of what was read; "-" for a text that is not JSON.
std::string read(std::string_view text) {
    const auto value = parse_json(text);
    return value ? json_text(*value) : "-";
}

TEST(Json, ReadsWhatItIsGiven) {
    struct Case {
        std::string text, value;
    };
    for (const auto& [text, value] : {
             Case{R"( {"b":[1,-2,3.5,{"x":null}],"a":{"t":true,"e":"\u00e9"},"":[]} )",
                  R"({"b":[1,-2,3.5,{"x":null}],"a":{"t":true,"e":"é"},"":[]})"},
             Case{R"({"a":1,"b":2,"a":[3]})", R"({"a":[3],"b":2})"},
             Case{"18446744073709551615", "18446744073709551615"},
             Case{"5.0", "5.0"},
             Case{"", "-"},
             Case{"{} {}", "-"},
             Case{R"({"a":})", "-"},
             Case{"[1,]", "-"},
             Case{"1e999", "-"},
             Case{"\"\xff\"", "-"},
             Case{R"("\ud800")", "\"\uFFFD\""},
             Case{R"("\ud800)", "-"},
             Case{std::string(128, '[') + std::string(128, ']'), std::string(128, '[') + std::string(128, ']')},
             Case{std::string(129, '[') + std::string(129, ']'), "-"},
         }) {
        EXPECT_EQ(read(text), value) << text;
    }
}

TEST(Json, ReadsObjectsOfManyMembersQuickly) {
    std::string text = "{";
    for (int i = 0; i < 200'000; ++i) text += fmt::format("\"{}\":{},", i, i);
    text += R"("7":"last","100000":"last"})";
    std::optional<Json> value;
    EXPECT_LT(test::computing_time([&] { value = parse_json(text); }), std::chrono::seconds(10));
    ASSERT_TRUE(value);
    EXPECT_EQ(value->size(), 200'000u);
    EXPECT_EQ(value->at("7"), "last");
    EXPECT_EQ(value->at("100000"), "last");
    EXPECT_EQ(value->at("199999"), 199'999);
}

}  // namespace
}  // namespace tavro
