#include "net/public_address.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "base/text.h"
#include "support/variable.h"

namespace tavro::net {
namespace {

// "<host>" in the message stands for the host.
std::string refusal(const std::string& host, LocalAddresses local = LocalAddresses::refused) {
    const auto url = Url::parse("https://" + host).value();
    try {
        check_public_host(url, local);
        return "";
    } catch (const ClientError& error) {
        return replace_all(error.what(), "'" + url.host() + "'", "<host>");
    }
}

TEST(PublicAddress, RefusesPrivateRangesUpToTheirEdges) {
    for (const std::string host :
         {"0.0.0.0", "10.255.255.255", "100.64.0.0", "100.127.255.255", "127.0.0.1", "169.254.169.254", "172.16.0.0",
          "172.31.255.255", "192.168.0.1", "[::]", "[::1]", "[fc00::]", "[fdff::1]", "[fe80::1]", "[febf::1]",
          "[::ffff:127.0.0.1]", "[::ffff:a00:1]", "localhost", "2130706433"})
        EXPECT_EQ(refusal(host), "host <host> resolves to a private or local address: refused") << host;
    for (const auto host : {"0.0.0.1", "11.0.0.0", "100.63.255.255", "100.128.0.1", "172.15.255.255", "172.32.0.1",
                            "192.169.0.1", "224.0.0.1", "[::2]", "[fe00::1]", "[fec0::1]", "[::ffff:192.0.2.1]"})
        EXPECT_EQ(refusal(host), "") << host;
}

TEST(PublicAddress, RefusesWhatDoesNotResolveUnlessSwitchedOff) {
    // No name server is asked for a label of this length.
    const auto host = std::string(64, 'a') + ".invalid";
    EXPECT_EQ(refusal(host), "host <host> does not resolve");
    EXPECT_EQ(refusal(host, LocalAddresses::allowed), "");
    EXPECT_EQ(refusal("127.0.0.1", LocalAddresses::allowed), "");
}

TEST(PublicAddress, LeavesUnknownNamesToAProxyThatLooksThemUp) {
    const auto host = std::string(64, 'a') + ".invalid";
    const test::Variable exceptions("no_proxy", "");
    for (const auto& [proxy, looks_up] : {std::pair{"http://127.0.0.1:1", true},
                                          {"127.0.0.1:1", true},
                                          {"socks5h://127.0.0.1:1", true},
                                          {"SOCKS5://127.0.0.1:1", false},
                                          {"", false}}) {
        const test::Variable variable("https_proxy", proxy);
        EXPECT_EQ(refusal(host), looks_up ? "" : "host <host> does not resolve") << proxy;
        for (const auto* here : {"10.0.0.1", "localhost", "localhost.", "[fd00::1]"})
            EXPECT_EQ(refusal(here), "host <host> resolves to a private or local address: refused") << proxy << here;
    }
    // The same holds where no name server answers in time.
    const test::Variable proxy("https_proxy", "http://127.0.0.1:1");
    const auto url = Url::parse("https://" + host).value();
    EXPECT_NO_THROW(check_public_host(url, LocalAddresses::refused, {}, std::chrono::steady_clock::now()));
}

TEST(PublicAddress, RefusesANameThatThisMachineKnowsAlsoBehindAProxy) {
    // Besides "localhost", which takes no proxy, a machine knows its own name for a private address.
    char own_name[256] = "";
    ASSERT_EQ(::gethostname(own_name, sizeof own_name), 0);
    const std::string refused = "host <host> resolves to a private or local address: refused";
    const test::Variable exceptions("no_proxy", "");
    {
        const test::Variable none("https_proxy", "");
        if (refusal(own_name) != refused) GTEST_SKIP() << own_name << " leads to no private address here";
    }
    const test::Variable proxy("https_proxy", "http://127.0.0.1:1");
    EXPECT_EQ(refusal(own_name), refused);
    EXPECT_EQ(refusal(std::string(own_name) + "."), refused);
}

}  // namespace
}  // namespace tavro::net
