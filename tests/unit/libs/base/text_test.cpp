#include "base/text.h"

#include <gtest/gtest.h>

#include "base/json.h"

namespace tavro {
namespace {

TEST(Text, TrimsEveryUnicodeSpace) {
    EXPECT_EQ(trim("\xC2\xA0 \t a b \xE3\x80\x80\n"), "a b");
    EXPECT_EQ(trim(" \xE2\x80\x89 "), "");
    EXPECT_EQ(trim("\xE2\x80"), "\xE2\x80") << "a broken character is no white space";
    EXPECT_EQ(fold_space("  a\n\n b\t"), "a b");
}

TEST(Text, CountsAndCutsCharactersNotBytes) {
    EXPECT_EQ(char_count("é€a"), 3u);
    EXPECT_EQ(first_chars("é€a", 2), "é€");
    EXPECT_EQ(first_chars("ab", 5), "ab");
}

TEST(Text, ReplacesWhatIsNeitherLetterNorDigit) {
    EXPECT_EQ(replace_symbols("Prix (€) été", "_"), "Prix_____été");
    EXPECT_EQ(replace_symbols("हिन्दी ٣ ½", ""), "हिनदी٣½") << "vowel signs count as letters";
    EXPECT_EQ(replace_symbols("a-b\xFF/c", "", "-"), "a-bc");
}

TEST(Text, MapsCaseInFull) {
    EXPECT_EQ(lower("ÉΣΑΣ"), "éσας");
    EXPECT_EQ(upper("straße"), "STRASSE");
}

TEST(Text, WritesNumbersWithoutExponent) {
    EXPECT_EQ(number_text(2.0), "2");
    EXPECT_EQ(number_text(0.1), "0.1");
    EXPECT_EQ(number_text(1e21), "1000000000000000000000");
}

TEST(Text, ReadsPlainDecimalNumbersOnly) {
    EXPECT_EQ(parse_number("+.5e1"), 5.0);
    EXPECT_EQ(parse_number("-5."), -5.0);
    for (const char* text : {"", "+", "+-1", "1e", "1,5", " 1", "0x10", "inf", "nan", "1e400"})
        EXPECT_EQ(parse_number(text), std::nullopt) << text;
    EXPECT_EQ(parse_integer("+9007199254740993"), 9007199254740993);
    EXPECT_EQ(parse_integer("9223372036854775808"), std::nullopt);
    EXPECT_EQ(parse_integer("1.0"), std::nullopt);
}

TEST(Json, RefusesDeepNestingAndReplacesBrokenText) {
    EXPECT_FALSE(parse_json(std::string(1'000'000, '[')));
    EXPECT_FALSE(parse_json(std::string(129, '[') + std::string(129, ']')));
    EXPECT_TRUE(parse_json(std::string(128, '[') + std::string(128, ']')));
    EXPECT_TRUE(parse_json("\"" + std::string(500, '[') + "\""));
    EXPECT_EQ(json_text(Json{{"b", "a\xFF"}, {"a", 5.0}}), "{\"b\":\"a\xEF\xBF\xBD\",\"a\":5.0}");
}

}  // namespace
}  // namespace tavro
