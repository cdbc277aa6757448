#include "net/proxy.h"

#include <gtest/gtest.h>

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

}  // namespace
}  // namespace tavro::net
