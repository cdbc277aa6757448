/*
 * Checks which texts in a connector definition are reported as likely secrets, by shape or by
 * header name, and the paths that are given for them.
 */
#include "package/secret_scan.h"

#include <gmock/gmock.h>

namespace tavro {
namespace {

TEST(SecretScan, KnowsEachShapeFromItsShortestLength) {
    // Several shapes are tried at their limit: 10 characters after the dot count and 9 do not, 20
    // after "Bearer" count and 19 do not, 12 in a quoted value count and 11 do not.
    const std::pair<const char*, bool> cases[] = {
        {"x eyJ0123456789.0123456789 y", true},     {"eyJ0123456789.012345678", false},
        {"EYJ0123456789.0123456789", false},        {"BEARER\n01234567890123456789", true},
        {"Bearer\u00a001234567890123456789", true}, {"Bearer 0123456789012345678", false},
        {"const myToken = '012345678901';", true},  {"const myToken = '01234567890';", false},
        {R"({"API-Key": "012345678901"})", true},   {"password: 'not a secret at all'", false},
        {"cookie = 'ééééééééééé'", false},          {"{'X-Access-Key': 'AKIA12345678'}", true},
    };
    for (const auto& [text, secret] : cases) EXPECT_EQ(!find_secret_fields(text).empty(), secret) << text;
}

// Definitions of earlier releases hold such headers.
TEST(SecretScan, KnowsAHeaderByItsName) {
    // The values are too short for any shape, so the header's name decides. Under `auth`,
    // `token_path` and `secret` hold names and not secrets, and are not reported.
    const Json spec = {{"client_headers", {{"X-Passw", "1"}, {"X-App", "7"}, {"X-JWT-Assertion", "a.b"}}},
                       {"auth", {{"token_path", "token"}, {"secret", "api_key"}}}};
    EXPECT_THAT(find_secret_fields(spec),
                testing::ElementsAre("client_headers.X-Passw", "client_headers.X-JWT-Assertion"));
}

TEST(SecretScan, NamesEachTextOnceAndInOrder) {
    // Matches two shapes, yet its path is listed once. As a key it is not reported, and the number
    // and null before it in the list still count for the index 2.
    const std::string secret = "token='012345678901' Bearer 01234567890123456789";
    const Json spec = {{"streams", {{{"code", "fine"}}, {{"code", secret}, {"list", {1, nullptr, secret}}}}},
                       {secret, true},
                       {"auth", {{"note", secret}}}};
    EXPECT_THAT(find_secret_fields(spec), testing::ElementsAre("streams[1].code", "streams[1].list[2]", "auth.note"));
}

}  // namespace
}  // namespace tavro
