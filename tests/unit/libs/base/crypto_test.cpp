/*
 * Checks Base64 in its standard and URL forms, and AES-GCM sealing with and without a label. Both
 * decoders and the opening of sealed bytes answer with nullopt on bad input, so an empty result
 * stays distinct from a failure.
 */
#include "base/crypto.h"

#include <gmock/gmock.h>

namespace tavro {
namespace {

TEST(Base64, WritesAndReadsBothAlphabets) {
    struct Case {
        std::string bytes, standard, url;
    };
    for (const auto& [bytes, standard, url] :
         {Case{"", "", ""}, Case{"f", "Zg==", "Zg"}, Case{"fo", "Zm8=", "Zm8"}, Case{"foobar", "Zm9vYmFy", "Zm9vYmFy"},
          Case{"\xfb\xff", "+/8=", "-_8"}}) {
        EXPECT_EQ(base64(bytes), standard);
        EXPECT_EQ(base64url(bytes), url);
        EXPECT_EQ(unbase64(standard), bytes);
        EXPECT_EQ(unbase64url(url), bytes);
    }
    // "Zh" would also give "f", but its four leftover bits are 0001 instead of zero. Only one
    // spelling of each value is accepted, and here neither padding nor the other alphabet.
    for (const char* text : {"Z", "Zh", "Zg==", "+/8", "Zg\n"}) EXPECT_EQ(unbase64url(text), std::nullopt) << text;
    for (const char* text : {"Zg=", "Z===", "====", "-_8=", "Zg==Zg=="})
        EXPECT_EQ(unbase64(text), std::nullopt) << text;
}

TEST(AesGcm, MatchesThePublishedVectorAndNoticesEveryChange) {
    const std::string key(32, '\0'), nonce(12, '\0'), plain(16, '\0');
    const auto sealed = aes_gcm_seal({key, nonce}, plain);
    EXPECT_EQ(hex(sealed), "cea7403d4d606b6e074ec5d3baf39d18d0d1c8a799996bf0265b98b5d48ab919");
    EXPECT_EQ(aes_gcm_open({key, nonce}, sealed), plain);
    // An empty text still has a tag to check, so opening gives "" and not nullopt.
    EXPECT_EQ(aes_gcm_open({key, nonce, "label"}, aes_gcm_seal({key, nonce, "label"}, "")), "");
    EXPECT_EQ(aes_gcm_open({key, nonce, "label"}, sealed), std::nullopt);
    // The sealed text has 32 bytes, 16 of cipher and 16 of tag. One bit is flipped in each, and
    // each shorter length from 0 to 31 is tried.
    for (std::size_t i = 0; i < sealed.size(); ++i) {
        auto altered = sealed;
        altered[i] ^= 1;
        EXPECT_EQ(aes_gcm_open({key, nonce}, altered), std::nullopt) << i;
        EXPECT_EQ(aes_gcm_open({key, nonce}, sealed.substr(0, i)), std::nullopt) << i;
    }
}

}  // namespace
}  // namespace tavro
