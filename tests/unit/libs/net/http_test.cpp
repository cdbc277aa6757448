#include "net/http.h"

#include <gtest/gtest.h>

namespace tavro::net {
namespace {

TEST(Http, HeadersCompareWithoutCase) {
    Headers headers{{"Accept", "a"}, {"X-Other", "b"}, {"ACCEPT", "c"}};
    EXPECT_EQ(headers.find("accept"), "a");
    headers.set("accept", "d");
    EXPECT_EQ(headers.find("Accept"), "d");
    EXPECT_EQ(std::distance(headers.begin(), headers.end()), 2);
    EXPECT_EQ(headers.find("x-none"), std::nullopt);
}

TEST(Http, PercentCoding) {
    const std::string text = "a b+ü/~%";
    EXPECT_EQ(percent_encode(text), "a%20b%2B%C3%BC%2F~%25");
    EXPECT_EQ(percent_decode(percent_encode(text)), text);
    EXPECT_EQ(percent_decode("a+b"), "a+b");
    for (const auto* broken : {"%", "%4", "a%4", "%zz", "%4g", "%FF", "%C3"})
        EXPECT_EQ(percent_decode(broken), std::nullopt) << broken;
}

TEST(Http, QueryValues) {
    const std::string_view query = "a=1&b=x+y%26z&a=2&flag&=empty&bad=%zz&e=p=q";
    EXPECT_EQ(query_value(query, "a"), "1");
    EXPECT_EQ(query_value(query, "b"), "x y&z");
    EXPECT_EQ(query_value(query, "flag"), "");
    EXPECT_EQ(query_value(query, "e"), "p=q");
    EXPECT_EQ(query_value(query, "bad"), "%zz");
    EXPECT_EQ(query_value(query, "none"), std::nullopt);
    EXPECT_EQ(query_value("", "a"), std::nullopt);
}

}  // namespace
}  // namespace tavro::net
