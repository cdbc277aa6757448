#include "net/proxy.h"

#include <gmock/gmock.h>

#include "support/variable.h"

namespace tavro::net {
namespace {

using test::Variable;

std::string proxy_of(const std::string& address) { return proxy_for(Url::parse(address).value()); }

TEST(Proxy, IsTheOneOfTheSchemeBeforeTheOneForAll) {
    const Variable no_exceptions("no_proxy", ""), for_all("ALL_PROXY", "all"), plain("http_proxy", "");
    EXPECT_EQ(proxy_of("http://a.example"), "all");
    EXPECT_EQ(proxy_of("http://127.0.0.1"), "");
    const Variable secure("HTTPS_PROXY", "secure"), of_a_request("HTTP_PROXY", "evil");
    EXPECT_EQ(proxy_of("https://a.example"), "secure");
    EXPECT_EQ(proxy_of("http://a.example"), "all");
}

TEST(Proxy, IsNotAskedForTheExceptions) {
    const Variable proxy("https_proxy", "p");
    const struct {
        const char *exceptions, *host;
        bool excepted;
    } cases[] = {
        {"*", "a.example", true},
        {"b.example, A.example", "a.example", true},
        {".a.example", "a.example", true},
        {"a.example", "x.a.example", true},
        {"a.example", "xa.example", false},
        {"b.example a.example", "a.example", true},
        {",.,", "a.example", false},
        {"a.example.", "x.a.example", true},
        {"a.example", "x.a.example.", true},
        {"10.0.0.0/8", "10.200.0.1", true},
        {"10.0.0.0/12", "10.16.0.1", false},
        {"10.0.0.1", "10.0.0.1", true},
        {"10.0.0.0/33,10.0.0.0/x,10.0.0.0/", "10.0.0.0", false},
        {"0.0.0.1", "10.0.0.1", false},
        {"fd00::/8", "[fd12::1]", true},
        {"10.0.0.0/8", "[fd12::1]", false},
    };
    for (const auto& [exceptions, host, excepted] : cases) {
        const Variable variable("no_proxy", exceptions);
        EXPECT_EQ(proxy_of(std::string("https://") + host), excepted ? "" : "p") << exceptions << " " << host;
    }
}

TEST(Proxy, IsReadWithItsPasswordApart) {
    const auto read = [](std::string_view text) {
        const auto proxy = read_proxy(text);
        return proxy ? proxy->address + " " + proxy->credentials : "refused";
    };
    const std::pair<const char*, const char*> cases[] = {
        {"p.example", "http://p.example "},
        {"ann:a%2Fb@p.example:80", "http://p.example:80 ann:a%2Fb"},
        {"SOCKS5h://ann:a@b@[::1]:9/", "socks5h://[::1]:9/ ann:a%40b"},
        {"http://ann:a/b@p.example", "refused"},
        {"http://ann:1/b@p.example", "refused"},
        {"http://ann:1#b@p.example", "refused"},
        {"htp://p.example", "refused"},
        {"http://", "refused"},
    };
    for (const auto& [text, proxy] : cases) EXPECT_EQ(read(text), proxy) << text;

    const Variable plain("http_proxy", ""), misread("https_proxy", "htp://p.example"),
        for_all("ALL_PROXY", "p.example");
    EXPECT_THAT(misread_proxies(), testing::ElementsAre("https_proxy"));
}

}  // namespace
}  // namespace tavro::net
