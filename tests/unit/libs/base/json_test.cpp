/*
 * Exercises the JSON value through reading, writing, building, changing and comparing. Most tests
 * send a text through `parse_json` and back through `json_text`, so that order of members, digits
 * of numbers and replaced characters show in one comparison. Others hold the value against a
 * standard map, or bound the memory and time that large inputs may take. The exact texts matter,
 * since stored hashes depend on them.
 */
#include "base/json.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <malloc.h>

#include <cstring>
#include <limits>
#include <map>
#include <random>
#include <tuple>

#include "support/computing_time.h"

namespace tavro {
namespace {

struct Case {
    std::string text, value;
};

// The compact form of what was read; "-" for a text that is not JSON.
std::string read(std::string_view text) {
    // A text that fails gives an empty optional, which is distinct from the JSON value null.
    const auto value = parse_json(text);
    return value ? json_text(*value) : "-";
}

TEST(Json, ReadsWhatItIsGiven) {
    // 128 levels are the deepest that is read; the last case below wraps one more list around them
    // and is refused.
    const std::string nested = std::string(128, '[') + std::string(128, ']');
    // A repeated name keeps its first place and takes its last value, so "a" comes before "b" with
    // [3]. A byte order mark and a trailing zero byte are skipped. Half of a surrogate pair
    // becomes U+FFFD, while a raw byte \xff or a raw tab makes the whole text invalid.
    for (const auto& [text, value] : {
             Case{R"( {"b":[1,-2,3.5,{"x":null}],"a":{"t":true,"e":"\u00e9"},"":[]} )",
                  R"({"b":[1,-2,3.5,{"x":null}],"a":{"t":true,"e":"é"},"":[]})"},
             Case{R"({"a":1,"b":2,"a":[3]})", R"({"a":[3],"b":2})"},
             Case{R"("a text with \"\\\/\b\f\n\r\t\u0001 and \ud83c\udf89")",
                  R"("a text with \"\\/\b\f\n\r\t\u0001 and 🎉")"},
             Case{"\xEF\xBB\xBF{}", "{}"},
             Case{std::string("{}\0", 3), "{}"},
             Case{"", "-"},
             Case{"{} {}", "-"},
             Case{R"({"a":})", "-"},
             Case{"[1,]", "-"},
             Case{"\"\xff\"", "-"},
             Case{"\"\t\"", "-"},
             Case{R"("\ud800")", "\"\uFFFD\""},
             Case{R"("\ud800)", "-"},
             Case{nested, nested},
             Case{"[" + nested + "]", "-"},
         }) {
        EXPECT_EQ(read(text), value) << text;
    }
}

TEST(Json, KeepsTheDigitsOfNumbers) {
    for (const std::string text :
         {"0", "-0", "-0.0", "5.0", "10.50", "1E2", "1e-07", "0.1", "0.30000000000000004", "1e-400", "1e999",
          "123456789012345678.90", "-9223372036854775808", "18446744073709551615", "18446744073709551616"}) {
        EXPECT_EQ(read(text), text);
        // Within an object and a list the digits must survive as well, and must end at the right
        // character.
        EXPECT_EQ(read("{\"a\":[" + text + ",1]}"), "{\"a\":[" + text + ",1]}");
    }
}

TEST(Json, TakesNumbersAsTheirNearestDoubles) {
    constexpr double kInfinite = std::numeric_limits<double>::infinity();
    // The third value tells whether the double alone is too little to stand for the number.
    // Trailing zeros do not count, so 10.50 needs none. Whole numbers beyond 64 bits do, even
    // 18446744073709551616, which as 2^64 is an exact double. So do numbers that overflow to
    // infinity or shrink to zero.
    for (const auto& [text, number, needs_digits] : {std::tuple{"10.50", 10.5, false},
                                                     {"-0", 0.0, false},
                                                     {"1E2", 100.0, false},
                                                     {"5e-324", 5e-324, false},
                                                     // Some programs write the double 5.1 in this way.
                                                     {"5.0999999999999996", 5.1, false},
                                                     {"1.100000000000000000000", 1.1, false},
                                                     {"123456789012345678.90", 123456789012345678.9, true},
                                                     {"18446744073709551616", 0x1p64, true},
                                                     {"18446744073709551617", 0x1p64, true},
                                                     {"1e999", kInfinite, true},
                                                     {"-1e999", -kInfinite, true},
                                                     {"1e-999", 0.0, true},
                                                     {"0.1e999", kInfinite, true}}) {
        const auto value = parse_json(text).value_or(nullptr);
        EXPECT_EQ(value.get<double>(), number) << text;
        EXPECT_EQ(value.needs_digits(), needs_digits) << text;
        EXPECT_EQ(value, *parse_json(text));
    }
}

// Hashes of stored records are made from these texts.
TEST(Json, WritesDoublesAlwaysAlike) {
    // The form is pinned, not only the value: 6688.900000000001 is written with 17 digits although
    // 16 would give the same double. A whole double keeps its ".0", which sets it apart from an
    // integer.
    for (const auto& [number, text] : {
             std::pair{-0.0, "-0.0"},
             {5.0, "5.0"},
             {0.1, "0.1"},
             {0.30000000000000004, "0.30000000000000004"},
             {6688.900000000001, "6688.9000000000005"},
             {123456789012345.6, "123456789012345.6"},
             {1234567890123456.0, "1.234567890123456e+15"},
             {0.0001, "0.0001"},
             {0.00001, "1e-05"},
             {1e30, "1e+30"},
             {5e-324, "5e-324"},
             {1.7976931348623157e308, "1.7976931348623157e+308"},
         }) {
        EXPECT_EQ(json_text(number), text);
    }
}

TEST(Json, WritesWhatIsNoCharacterAsReplacement) {
    // The two bytes \xe2\x82 begin a character of three; the cut piece becomes one replacement,
    // not two. Names are treated like values.
    EXPECT_EQ(json_text({{"\xff", "a\xe2\x82"}}), "{\"\uFFFD\":\"a\uFFFD\"}");
    // Indented output breaks lines in filled lists and objects, while an empty object stays on one
    // line.
    EXPECT_EQ(json_text({{"a", {1, Json::object()}}}, 2), "{\n  \"a\": [\n    1,\n    {}\n  ]\n}");
}

TEST(Json, IsMadeFromBraces) {
    const std::string name = "a name that is too long to stand in the value itself";
    const std::map<std::string, int> sizes = {{"s", 1}, {"m", 2}};
    Json given = {1};
    // Braces become an object if each element is a pair beginning with a text, and otherwise a
    // list. So {"a", 1} is a list of two, {1} a list of one, and empty braces are null. The second
    // "name" replaces the value of the first and keeps its place.
    const Json value = {{"name", name},     {"sizes", sizes}, {"words", std::vector<std::string>{"a", "b"}},
                        {"pair", {"a", 1}}, {"none", {}},     {"given", std::move(given)},
                        {"name", "second"}};
    EXPECT_EQ(json_text(value),
              R"({"name":"second","sizes":{"m":2,"s":1},"words":["a","b"],"pair":["a",1],"none":null,)"
              R"("given":[1]})");
    // The list was moved into the value, and what is left behind is null.
    EXPECT_TRUE(given.is_null());
}

TEST(Json, TakesOnAPartOfItself) {
    const Json whole = {{"a", {{"b", {1, "a text of more than fourteen letters"}}}}};
    auto value = whole;
    // The right side lies inside the value that is being replaced, so it must be taken out before
    // the old content is freed.
    value = value["a"];
    value = std::move(value["b"]);
    EXPECT_EQ(json_text(value), json_text(whole["a"]["b"]));
    // From [1, text] this makes [1, text, [1, text]]. The next line puts a copy of that whole list
    // in place of the 1, so `value[0][2]` is the original pair again.
    value.push_back(value);
    value[0] = value;
    EXPECT_EQ(value[0][2], whole["a"]["b"]);
}

TEST(Json, AddsAMemberUnderATextOfItsOwn) {
    Json value = {{"kind", "the end"}};
    // The object grows by one member per round, so the name is added at many sizes, also where the
    // storage has to grow. Erasing it afterwards makes each round a real insertion.
    for (int i = 0; i < 500; ++i) {
        // The name is read from a member of the same object, so it must stay intact while the
        // insertion moves members.
        value[value["kind"].text()] = i;
        ASSERT_EQ(value["the end"], i) << "among " << value.size();
        value.erase("the end");
        value[fmt::format("member {}", i)] = i;
    }
}

TEST(Json, RefusesToBeReadAsAnotherKind) {
    const Json value = {{"text", "5"}, {"number", 5}};
    EXPECT_THROW(value["text"].get<int>(), std::logic_error);
    EXPECT_THROW(value["number"].get<std::string>(), std::logic_error);
    EXPECT_THROW(value.elements(), std::logic_error);
    EXPECT_THROW(value.at("none"), std::logic_error);
    // On a constant value, brackets give null for a name that is absent, where `at` throws.
    EXPECT_EQ(value["none"], nullptr);
}

TEST(Json, ComparesNumbersByTheirValues) {
    EXPECT_EQ(Json(1), 1.0);
    EXPECT_NE(Json(1), true);
    EXPECT_LT(Json(-2), -1);
    // A plain conversion to unsigned would turn -1 into 2^64-1, which is larger than 2^63.
    EXPECT_LT(Json(-1), std::uint64_t{1} << 63);
    EXPECT_GT(Json(2.5), 2);
}

TEST(Json, ReadsLongListsWithinOthers) {
    // The same list of 30,000 numbers stands beside its twin and inside an object, with short
    // lists before and after, so a mistake in where a long list ends would show in the text.
    std::string list = "[0";
    for (int i = 1; i < 30'000; ++i) list += "," + std::to_string(i);
    list += "]";
    const std::string text = R"({"a":1,"b":[[2],)" + list + "," + list + R"(,{"c":)" + list + R"(}],"d":[3]})";
    EXPECT_EQ(read(text), text);
}

// A stranger's message may consist of nothing else.
TEST(Json, NeedsLittleMemoryForManySmallValues) {
    // Large blocks are mapped separately by glibc and missing from `uordblks`, so both figures are
    // added.
    const auto used = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
    const auto nested = std::string(100, '[') + std::string(100, ']');
    // The limit is in bytes of memory per byte of text. "[]" with its comma has 3 characters, so 6
    // allows 18 bytes a value; "0" with its comma has 2, and 9 allows the same 18.
    for (const auto& [part, most] : {std::pair<std::string, double>{"[]", 6},
                                     {R"("")", 6},
                                     {"0", 9},
                                     {"[0]", 13},
                                     {R"({"":0})", 13},
                                     {R"({"a":[0]})", 13},
                                     {nested, 17}}) {
        std::string text = "[" + part;
        while (text.size() < 1'000'000) text += "," + part;
        text += "]";
        // Taken after the text is complete, so that only the parsed value counts. That value is
        // still alive at the second measurement.
        const auto before = used();
        const auto value = parse_json(text);
        EXPECT_LT(static_cast<double>(used() - before), most * static_cast<double>(text.size())) << part.substr(0, 10);
    }
}

// Builds the same object in a map, so that many members and few are found, replaced and taken out alike.
TEST(Json, KeepsItsMembersThroughChanges) {
    std::mt19937 random(1);
    std::map<std::string, int> expected;
    Json value = Json::object();
    for (int i = 0; i < 20'000; ++i) {
        // The first 10,000 rounds draw from 50 names and the rest from 500, so the object stays
        // small for a while and then grows. About a third of the rounds erase, often a name that
        // is absent, and then both counts are 0.
        const auto name = fmt::format("member {}", random() % (i < 10'000 ? 50 : 500));
        if (random() % 3 == 0) {
            EXPECT_EQ(value.erase(name), expected.erase(name));
        } else {
            value[name] = expected[name] = i;
        }
        ASSERT_EQ(value.contains(name), expected.contains(name));
    }
    // The map is sorted and the object keeps its own order, so they are compared as maps.
    EXPECT_EQ((value.get<std::map<std::string, int>>()), expected);
    EXPECT_EQ(parse_json(json_text(value)), value);
}

TEST(Json, HandlesObjectsOfManyMembersQuickly) {
    std::string text = "{";
    for (int i = 0; i < 200'000; ++i) text += fmt::format("\"{}\":{},", i, i);
    // Both names are already present, so the size stays 200,000 and only their values change.
    text += R"("7":"last","100000":"last"})";
    std::optional<Json> value;
    Json built;
    // Both ways of filling an object are timed. Comparing each new name with all earlier ones
    // would take about 20 billion comparisons.
    EXPECT_LT(test::computing_time([&] {
                  value = parse_json(text);
                  for (const auto& [name, number] : value->items()) built[name] = number;
              }),
              std::chrono::seconds(10));
    ASSERT_TRUE(value);
    EXPECT_EQ(value->size(), 200'000u);
    EXPECT_EQ(value->at("7"), "last");
    EXPECT_EQ(value->at("100000"), "last");
    EXPECT_EQ(value->at("199999"), 199'999);
    EXPECT_EQ(built, value);
}

}  // namespace
}  // namespace tavro
