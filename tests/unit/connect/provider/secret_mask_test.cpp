#include "provider/secret_mask.h"

#include <gmock/gmock.h>

#include "support/computing_time.h"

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
}

TEST(SecretMask, LeavesTheNumbersAndTheFormOfJson) {
    SecretMask mask({"4711001", "a\"b,cd", "true, \"b"});
    Json value = parse_json(R"({"id":4711001,"note":"by 4711001","4711001":[true,"b"],"x":"a\"b,cd"})").value();
    EXPECT_THAT(mask.mask_json(value), testing::UnorderedElementsAre("by ***", "***", "***"));
    EXPECT_EQ(json_text(value), R"({"id":4711001,"note":"by ***","***":[true,"b"],"x":"***"})");
}

TEST(SecretMask, SeesThroughEscapesAndLeavesTheOthersAlone) {
    SecretMask mask;
    mask.add("/k+y\"é&😀");
    mask.add(R"(100%25\n&amp;)");
    const std::pair<const char*, const char*> cases[] = {
        {R"({"a\n":"\/k+y\"\u00E9&\ud83d\ude00\t"})", R"({"a\n":"***\t"})"},
        {R"("{\"a\":\"\\\/k+y\\\"\\u00e9&😀\"}")", R"("{\"a\":\"***\"}")"},
        {"%20%2fk%2by%22%c3%a9%26%F0%9F%98%80%20", "%20***%20"},
        {R"(\/p?k=\/k%2By%22%C3%A9%26😀\u0026n=2)", R"(\/p?k=***\u0026n=2)"},
        {"%252Fk%252By%2522é%2526😀", "***"},
        {"&lt;&#x2F;k&#43;y&quot;&#233;&amp;😀&gt;", "&lt;***&gt;"},
        {R"(100%25\n&amp; 100%25\\n&amp; 100%2525%5Cn%26amp%3B)", "*** *** ***"},
        {R"(\q \ud83d\u00 &#; &#x; &#9999999; %zz %4 \)", R"(\q \ud83d\u00 &#; &#x; &#9999999; %zz %4 \)"},
    };
    for (const auto& [text, shown] : cases) EXPECT_EQ(mask.masked(text), shown);
}

// Both the secrets and the text come from the provider.
TEST(SecretMask, FindsAHundredSecretsInALongText) {
    std::vector<std::string> secrets;
    std::string text, shown;
    for (int i = 0; i < 100; ++i) {
        secrets.push_back(std::string(100, 'a') + std::to_string(i) + ";");
        text += "<" + secrets.back() + ">";
        shown += "<***>";
    }
    const std::string rest(8'000'000, 'a');
    const SecretMask mask(secrets);
    std::string masked;
    EXPECT_LT(test::computing_time([&] { masked = mask.masked(text + rest); }), std::chrono::seconds(5));
    EXPECT_TRUE(masked == shown + rest);
}

}  // namespace
}  // namespace tavro
