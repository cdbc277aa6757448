#include "favicon/site_icons.h"

#include <gmock/gmock.h>

#include "base/crypto.h"
#include "favicon/icon_formats.h"
#include "support/peer.h"

namespace tavro::test {
namespace {

using namespace std::string_literals;
using testing::ElementsAre;

const std::string kPng = "\x89PNG image";
const std::string kPngAddress = "data:image/png;base64," + base64(kPng);

TEST(IconFormats, OnlyDomainNamesAreHosts) {
    for (const auto* name : {"a.example", "A-1.example", "300.1", "a.1"}) EXPECT_TRUE(valid_dns_name(name)) << name;
    for (const auto* name : {"", "localhost", "10.0.0.1", "010.2", ".a.b", "a.b.", "a_b.example", "a.example/x"})
        EXPECT_FALSE(valid_dns_name(name)) << name;
    EXPECT_FALSE(valid_dns_name(std::string(99, 'a') + ".b"));
}

TEST(IconFormats, APageNamesItsLargestIconsFirst) {
    EXPECT_THAT(icon_links(R"(<link rel="stylesheet" href="s.css"><LINK REL="Shortcut Icon" HREF='/Plain.ico'>
        <link rel=icon href="data:,"><link rel=icon href="open><link rel=icon sizes="" href=fourth>
        <link href=sized.png sizes=32x32 rel=icon><link rel="apple-touch-icon" href="touch.png"/>
        <link rel="apple-touch-icon" href="cut")"),
                ElementsAre("touch.png", "sized.png", "/Plain.ico"));
}

TEST(IconFormats, TheBytesTellTheKind) {
    const std::pair<std::string, std::string> cases[] = {
        {"\xFF\xD8\xFF", "image/jpeg"},
        {"\0\0\1\0"s, "image/x-icon"},
        {"GIF89a", "image/gif"},
        {"RIFF1234WEBPV", "image/webp"},
        {std::string(399, ' ') + "<svg>", "image/svg+xml"},
        {std::string(400, ' ') + "<svg>", ""},
        {"\x89PNG" + std::string(99'996, 'x'), "image/png"},
        {"\x89PNG" + std::string(99'997, 'x'), ""},
        {"<html>Not found", ""},
    };
    for (const auto& [bytes, type] : cases)
        EXPECT_EQ(icon_data_url(bytes).value_or(""), type.empty() ? "" : "data:" + type + ";base64," + base64(bytes));
}

// The peer plays every site: "https://<host>/<path>" is its path "/<host>/<path>".
struct SiteIconSearch : testing::Test {
    Peer web;
    net::HttpClient http;
    std::vector<std::string> asked;
    SiteIcons icons{[this](net::ClientRequest request) {
        EXPECT_TRUE(request.public_only);
        asked.push_back(request.url);
        request.url = web.url(request.url.substr(request.url.find("//") + 1));
        request.public_only = false;
        return http.send(request);
    }};

    static Reply redirect(const std::string& location) { return Reply::status(302).header("location", location); }
};

TEST_F(SiteIconSearch, TriesLinksThenTheUsualPlaceThenTheParentDomain) {
    web.on("/api.shop.example/",
           Reply::text(R"(<link rel=icon href=huge.png><link rel=icon href="/page">)" + std::string(300'000, ' ')));
    web.on("/api.shop.example/huge.png", Reply::text(kPng + std::string(100'000, 'x')));
    web.on("/api.shop.example/page", Reply::text("<html>").header("content-type", "image/png"));
    web.on("/shop.example/", Reply::drop());
    web.on("/shop.example/favicon.ico", redirect("https://cdn.example/a"));
    web.on("/cdn.example/a", redirect("b"));
    web.on("/cdn.example/b", Reply::text(kPng));

    EXPECT_EQ(icons.favicon_for_domain(" API.shop.example "), kPngAddress);
    EXPECT_EQ(icons.favicon_for_domain("api.shop.example"), kPngAddress);
    EXPECT_THAT(asked, ElementsAre("https://api.shop.example/", "https://api.shop.example/huge.png",
                                   "https://api.shop.example/page", "https://api.shop.example/favicon.ico",
                                   "https://shop.example/", "https://shop.example/favicon.ico", "https://cdn.example/a",
                                   "https://cdn.example/b"));
}

TEST_F(SiteIconSearch, FollowsNoRedirectToPlainHttpOrAnAddressAndNoThird) {
    web.otherwise(Reply::text(kPng));
    web.on("/far.example/1", redirect("/2"));
    web.on("/far.example/2", redirect("/3"));
    int number = 0;
    for (const auto* location : {"http://cdn.example/i", "https://10.0.0.1/i", "https://0x7f.1/i", "https://[::1]/i",
                                 "https://far.example/1"}) {
        const auto host = "site" + std::to_string(++number) + ".example";
        web.on("/" + host + "/favicon.ico", redirect(location));
        EXPECT_EQ(icons.favicon_for_domain(host), std::nullopt) << location;
    }
}

TEST(SiteIconCache, ASiteIsAskedAgainOnceTheNetworkIsBack) {
    bool is_down = true;
    const auto send = [&](net::ClientRequest) -> net::ClientResponse {
        if (is_down) throw net::ClientError(net::Failure::TimedOut, "timed out");
        net::ClientResponse answer;
        answer.status = 200;
        answer.body = kPng;
        return answer;
    };
    SiteIcons icons(send, std::chrono::seconds(0));
    EXPECT_EQ(icons.favicon_for_domain("shop.example"), std::nullopt);
    is_down = false;
    EXPECT_EQ(icons.favicon_for_domain("shop.example"), kPngAddress);
    is_down = true;
    EXPECT_EQ(icons.favicon_for_domain("shop.example"), kPngAddress);
}

TEST(SiteIconCache, RemembersFailuresButOnlyAThousandDomains) {
    int requests = 0;
    SiteIcons icons([&](net::ClientRequest) -> net::ClientResponse {
        ++requests;
        throw net::ClientError(net::Failure::TimedOut, "timed out");
    });
    const auto is_asked = [&](int number) {
        requests = 0;
        EXPECT_EQ(icons.favicon_for_domain("site" + std::to_string(number) + ".example"), std::nullopt);
        return requests > 0;
    };
    for (int number = 0; number <= 1000; ++number) ASSERT_TRUE(is_asked(number));
    EXPECT_FALSE(is_asked(1));
    EXPECT_TRUE(is_asked(0));
}

}  // namespace
}  // namespace tavro::test
