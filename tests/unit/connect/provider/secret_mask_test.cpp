#include "provider/secret_mask.h"

#include <gtest/gtest.h>

namespace tavro {
namespace {

TEST(SecretMask, LeavesNoPartOfASecret) {
    SecretMask mask;
    for (const char* secret : {"abcdef", "abcdef-longer", "def-other", "short", "äöü", "a b~c/d", " pasted\n"})
        mask.add(secret);
    const std::pair<const char*, const char*> cases[] = {
        {"abcdef-longer!", "***!"},
        {"<abcdef-other>", "<***>"},
        {"abcdefabcdef", "******"},
        {"short äöü", "short ***"},
        {"a+b%7Ec%2Fd a%20b~c%2Fd", "*** ***"},
        {"[pasted]", "[***]"},
    };
    for (const auto& [text, shown] : cases) EXPECT_EQ(mask.masked(text), shown);
    EXPECT_EQ(mask.masked("12abcdef34", 4), "12***");
    EXPECT_EQ(mask.masked("12abcdef34", 2), "12");
}

TEST(SecretMask, KeepsMembersInOrderAndTheirNamesApart) {
    SecretMask mask;
    mask.add("first-key");
    mask.add("second-key");
    Json value = *parse_json(R"([{"z":1,"first-key":{"a":"second-key"},"second-key":3,"b":null}])");
    EXPECT_TRUE(mask.mask_json(value));
    EXPECT_EQ(json_text(value), R"([{"z":1,"***":{"a":"***"},"b":null}])");
    EXPECT_FALSE(mask.mask_json(value));
}

}  // namespace
}  // namespace tavro
