#include "hub/sites.h"

#include <gtest/gtest.h>

namespace tavro::test {
namespace {

net::Url address(const std::string& host) { return net::Url::parse("https://" + host).value(); }

TEST(Sites, AreNamedByTheRegistrablePartOfTheirHost) {
    const std::pair<const char*, const char*> cases[] = {
        {"localhost", "localhost"}, {"10.1.2.3", "10.1.2.3"},     {"[::1]", "[::1]"},       {"a.b", "a.b"},
        {"A.b.C:8443", "b.c"},      {"a.b.co.uk", "b.co.uk"},     {"b.com.au", "b.com.au"}, {"a.b.co.xyz", "co.xyz"},
        {"a.b.edu.au", "edu.au"},   {"app.shop.com.", "shop.com"}};
    for (const auto& [host, site] : cases) {
        EXPECT_EQ(site_of_host(address(host)), site);
        EXPECT_TRUE(is_of_site(address(host), site)) << host;
    }
    EXPECT_FALSE(is_of_site(address("myshop.com"), "shop.com"));
    EXPECT_FALSE(is_of_site(address("shop.com.evil.org"), "shop.com"));
}

TEST(Sites, AnAnswerIsClassifiedByStatusBodyAndFinalAddress) {
    const struct {
        int status;
        const char* type;
        std::string body;
        const char* final_address;
        const char* expected;
    } cases[] = {
        {0, "text/html", "just a moment", "", "error"},
        {200, "application/json", "Just a moment", "https://a.b/login", "ok"},
        {200, "Text/HTML", "<title>JUST A MOMENT", "", "challenge"},
        {200, "text/html", std::string(3990, 'x') + "just a moment", "", "ok"},
        {403, "application/json", "Verify you are human", "", "challenge"},
        {503, "", "captcha-delivery", "", "challenge"},
        {503, "", "down", "", "server"},
        {401, "application/json", "just a moment", "", "denied"},
        {403, "text/html", "", "", "denied"},
        {429, "text/html", "", "", "rate"},
        {404, "text/html", "", "https://a.b/login", "http"},
        {200, "text/html", "", "https://a.b/Sign-In?next=/", "denied"},
        {302, "", "", "/auth", "denied"},
        {302, "", "", "/authors", "ok"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(classify_browser_answer(c.status, c.type, c.body, c.final_address), c.expected) << &c - cases;
}

}  // namespace
}  // namespace tavro::test
