#include "net/public_address.h"

#include <gtest/gtest.h>

namespace tavro::net {
namespace {

std::string refusal(const std::string& host, LocalAddresses local = LocalAddresses::refused) {
    try {
        check_public_host(host, 443, local);
        return "";
    } catch (const ClientError& error) {
        return error.what();
    }
}

TEST(PublicAddress, RefusesPrivateRangesUpToTheirEdges) {
    for (const std::string host :
         {"0.0.0.0", "10.255.255.255", "100.64.0.0", "100.127.255.255", "127.0.0.1", "169.254.169.254", "172.16.0.0",
          "172.31.255.255", "192.168.0.1", "[::]", "[::1]", "fc00::", "fdff::1", "[fe80::1]", "[febf::1]",
          "[::ffff:127.0.0.1]", "[::ffff:a00:1]", "localhost", "2130706433"})
        EXPECT_EQ(refusal(host), "host '" + host + "' resolves to a private or local address: refused");
    for (const auto host : {"0.0.0.1", "11.0.0.0", "100.63.255.255", "100.128.0.1", "172.15.255.255", "172.32.0.1",
                            "192.169.0.1", "224.0.0.1", "[::2]", "[fe00::1]", "[fec0::1]", "[::ffff:192.0.2.1]"})
        EXPECT_EQ(refusal(host), "") << host;
}

TEST(PublicAddress, RefusesWhatDoesNotResolveUnlessSwitchedOff) {
    // No name server is asked for a label of this length.
    const auto host = std::string(64, 'a') + ".invalid";
    EXPECT_EQ(refusal(host), "host '" + host + "' does not resolve");
    EXPECT_EQ(refusal(host, LocalAddresses::allowed), "");
    EXPECT_EQ(refusal("127.0.0.1", LocalAddresses::allowed), "");
}

}  // namespace
}  // namespace tavro::net
