#include "outbox/same_value.h"

#include <gtest/gtest.h>

namespace tavro::test {
namespace {

bool same(const char* a, const char* b) {
    const auto value_a = parse_json(a).value(), value_b = parse_json(b).value();
    EXPECT_EQ(is_same_value(value_a, value_b), is_same_value(value_b, value_a)) << a << " " << b;
    return is_same_value(value_a, value_b);
}

TEST(SameValue, IsWrittenInManyWays) {
    const std::pair<const char*, const char*> cases[] = {
        {"5", "5.0"},
        {R"("5")", "5.0"},
        {"-0.0", "0"},
        {"1200", R"("1.2e3")"},
        {"true", "1"},
        {R"("True")", "true"},
        {R"("")", "null"},
        {R"("2026-01-05 10:00:00")", R"("2026-01-05T11:00:00.000+0100")"},
        {R"("2026-01-05T10:00:00.518Z")", R"("2026-01-05T10:00:00Z")"},
        {R"("2026-01-05T10:00:00.518Z")", R"("2026-01-05T10:00:01Z")"},
        {R"("2026-01-05T10:00:00.518Z")", R"("2026-01-05T10:00:00.52Z")"},
        {R"("2026-01-05")", R"("2026-01-05T00:00:00Z")"},
        {R"("a \r\nb  c\n")", R"("a\nb c")"},
        {R"({"a":1,"b":[true]})", R"({"b":[1],"a":1.0})"},
        {R"("{\"a\":1,\"b\":2}")", R"({"b":2,"a":1})"},
    };
    for (const auto& [a, b] : cases) EXPECT_TRUE(same(a, b)) << a << " " << b;
}

TEST(SameValue, IsNotWhatOnlyLooksAlike) {
    const std::pair<const char*, const char*> cases[] = {
        {"9007199254740993", "9007199254740992"},
        {R"("123456789012345678.90")", "123456789012345680"},
        {"123456789012345.67", "123456789012345.69"},
        {R"("1.10")", R"("1.1")"},
        {R"("007")", "7"},
        {"0", "null"},
        {"false", "null"},
        {"2", "true"},
        {R"("2026-01-05T10:00:00.100Z")", R"("2026-01-05T10:00:00.200Z")"},
        {R"("2026-01-05T10:00:00Z")", R"("2026-01-05T10:00:01Z")"},
        {R"("2026-01-05T10:00:00Z")", R"("2026-01-05")"},
        {R"("a\n\nb")", R"("a\nb")"},
        {"[1,2]", "[2,1]"},
        {R"({"a":1})", R"({"a":1,"b":null})"},
    };
    for (const auto& [a, b] : cases) EXPECT_FALSE(same(a, b)) << a << " " << b;
}

}  // namespace
}  // namespace tavro::test
