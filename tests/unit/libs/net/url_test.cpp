/*
 * Checks how URLs are parsed, normalised, resolved against a base and combined with form fields.
 * Most cases are tables that pair an input with the text expected after parsing, where a refusal
 * shows up as the word "refused". The host is normalised strictly, while path and query keep their
 * escapes as written, because changing those could change what a server or a signature sees.
 */
#include "net/url.h"

#include <gtest/gtest.h>

namespace tavro::net {
namespace {

using namespace std::string_view_literals;

// Turns a refusal into plain text, so that one table can hold accepted and refused inputs alike.
std::string text_of(const std::optional<Url>& url) { return url ? url->text() : "refused"; }

TEST(Url, ReadsTheHostAsABrowserDoesAndKeepsTheRest) {
    // Numeric hosts follow the old IPv4 notations: 2130706433 is 127 * 2^24 + 1, 0177 is octal for
    // 127, and the last part fills the bytes that remain, so 0x7F.1 becomes 127.0.0.1. A host
    // whose last label is no number, such as 127.example, stays a name. A port is dropped only if
    // it is the default of its own scheme, so http keeps 443. The last @ before the path ends the
    // user info, and an earlier one is escaped.
    const std::pair<const char*, const char*> cases[] = {
        {" HTTPS://Api.EXAMPLE.com:443 ", "https://api.example.com/"},
        {"http://a.example:443?q", "http://a.example:443/?q"},
        {"ws://a.example:0080/", "ws://a.example/"},
        {"http://a.example:/x", "http://a.example/x"},
        {"https://Bücher.example/", "https://xn--bcher-kva.example/"},
        {"https://faß.example/", "https://xn--fa-hia.example/"},
        {"https://%41.example./", "https://a.example./"},
        {"http://2130706433/", "http://127.0.0.1/"},
        {"http://0x7F.1/", "http://127.0.0.1/"},
        {"http://0177.0.0.01./", "http://127.0.0.1/"},
        {"http://１２７。０。０。１/", "http://127.0.0.1/"},
        {"http://10.0x/", "http://10.0.0.0/"},
        {"http://127.example/", "http://127.example/"},
        {"http://[0:0:0:0:0:FFFF:127.0.0.1]:80/", "http://[::ffff:7f00:1]/"},
        {"http://[1:0:0:2:0:0:0:0]:81/", "http://[1:0:0:2::]:81/"},
        {"http://[1:0:2:3:4:5:6:7]/", "http://[1:0:2:3:4:5:6:7]/"},
        {"https://good.example@x@evil.example/", "https://good.example%40x@evil.example/"},
        {"https://evil.example#@good.example/", "https://evil.example/#@good.example/"},
        {"https://a.example/%2f/../%zz//[x]?%2F=&e=%22+%22'", "https://a.example/%2f/../%zz//[x]?%2F=&e=%22+%22'"},
        {"https://a.example/é b?\"<>", "https://a.example/%C3%A9%20b?%22%3C%3E"},
    };
    for (const auto& [written, expected] : cases) {
        EXPECT_EQ(text_of(Url::parse(written)), expected);
        // The normalised text must parse to an equal Url, so normalising twice changes nothing.
        EXPECT_EQ(Url::parse(expected), Url::parse(written)) << written;
    }
}

TEST(Url, RefusesWhatParsersCouldReadInTwoWays) {
    // The numeric cases sit just past a limit: port 65536, 2^32 as a whole address, and 65536
    // where the last of three parts has two bytes to fill. The text with \0 needs its sv suffix,
    // since as a plain literal it would end at the zero byte and become a valid URL.
    for (const std::string_view text : std::initializer_list<std::string_view>{"",
                                                                               "a.example",
                                                                               "/path",
                                                                               "//a.example",
                                                                               "https:a.example",
                                                                               "https:///a.example",
                                                                               "1a://b",
                                                                               "https://",
                                                                               "https://u@/",
                                                                               "https://a.example\\@b.example/",
                                                                               "https://a.example/\\",
                                                                               "https://a.exa\tmple/",
                                                                               "https://a.example/\r\n",
                                                                               "https://a.example/\0x"sv,
                                                                               "https://a b/",
                                                                               "https://a%2fb/",
                                                                               "https://a%00/",
                                                                               "https://a%zz/",
                                                                               "https://a／b/",
                                                                               "https://\xff/",
                                                                               "https://a:b/",
                                                                               "https://a:65536/",
                                                                               "https://a:-1/",
                                                                               "https://a:1:2/",
                                                                               "http://256.0.0.1/",
                                                                               "http://1.2.3.4.5/",
                                                                               "http://1.2.65536/",
                                                                               "http://4294967296/",
                                                                               "http://08/",
                                                                               "http://a.1/",
                                                                               "http://1..1/",
                                                                               "http://[::1/",
                                                                               "http://[::1]x/",
                                                                               "http://[fe80::1%25lo]/"})
        EXPECT_EQ(text_of(Url::parse(text)), "refused") << text;
}

TEST(Url, TellsItsPartsEvenWhenTheyAreEmpty) {
    // An empty part differs from an absent one: the @, ? and # are present here with nothing after
    // or before them, so the accessors give empty strings. The target keeps the bare ? but leaves
    // out the fragment.
    const auto marked = Url::parse("https://@[::1]:8443?#").value();
    EXPECT_EQ(marked.user_info(), "");
    EXPECT_EQ(marked.query(), "");
    EXPECT_EQ(marked.fragment(), "");
    EXPECT_EQ(marked.origin(), "https://[::1]:8443");
    EXPECT_EQ(marked.bare_host(), "::1");
    EXPECT_EQ(marked.target(), "/?");
    EXPECT_TRUE(marked.host_is_loopback());

    const auto plain = Url::parse("https://127.example").value();
    // These are optionals, so even an empty string would count as true here; the line passes only
    // if the three parts are absent.
    EXPECT_FALSE(plain.user_info() || plain.query() || plain.fragment());
    EXPECT_EQ(plain.port(), 443);
    EXPECT_FALSE(plain.host_is_ip_address() || plain.host_is_loopback());
    EXPECT_TRUE(Url::parse("https://a.localhost.")->host_is_loopback());
}

TEST(Url, ResolvesLocations) {
    const auto base = Url::parse("https://a.example:8443/b/c/d?q#f").value();
    // A relative path replaces what follows the last slash of the base path, and escaped dots
    // count as dots: "./../%2E%2e/../g" goes from /b/c/ to /b/ to /, cannot climb further, and
    // ends at /g. Dots in the query stay. In "/.//evil.example" removing the dot leaves a path
    // that starts with two slashes, which must not turn into a new host.
    const std::pair<const char*, const char*> cases[] = {
        {"", "https://a.example:8443/b/c/d?q"},
        {"#s", "https://a.example:8443/b/c/d?q#s"},
        {"?y", "https://a.example:8443/b/c/d?y"},
        {"g/h:i", "https://a.example:8443/b/c/g/h:i"},
        {"..", "https://a.example:8443/b/"},
        {"./../%2E%2e/../g?../x", "https://a.example:8443/g?../x"},
        {"/.//evil.example", "https://a.example:8443//evil.example"},
        {"/api/x%2Fy?%2Fz=&etag=%22a%22", "https://a.example:8443/api/x%2Fy?%2Fz=&etag=%22a%22"},
        {"//B.example/x", "https://b.example/x"},
        {"http://b.example?sig=a%2Bb~", "http://b.example/?sig=a%2Bb~"},
        {"/\\evil.example", "refused"},
        {"javascript:alert(1)", "refused"},
    };
    for (const auto& [location, expected] : cases) EXPECT_EQ(text_of(base.resolve(location)), expected) << location;
}

TEST(Url, EncodesAndDecodesForms) {
    const FormFields fields = {{"a b", "1+1=2&é"}, {"a b", ""}, {"k", "*-._~/"}};
    EXPECT_EQ(form_encode(fields), "a+b=1%2B1%3D2%26%C3%A9&a+b=&k=*-._%7E%2F");
    EXPECT_EQ(form_decode(form_encode(fields)), fields);
    // Empty pieces between & are skipped, a name without = gets an empty value, and only the first
    // = separates. Malformed escapes stay as they are, and the invalid byte FF becomes U+FFFD.
    EXPECT_EQ(form_decode("&flag&x=%zz%-1%4&y=%ff=%41"),
              (FormFields{{"flag", ""}, {"x", "%zz%-1%4"}, {"y", "\xEF\xBF\xBD=A"}}));

    // New fields go before the fragment, and the existing %2f is not encoded again. An empty query
    // takes no &, and an empty list of fields adds no question mark.
    EXPECT_EQ(Url::parse("http://a/?x=%2f#f")->with_query_fields({{"y", "#"}}).text(), "http://a/?x=%2f&y=%23#f");
    EXPECT_EQ(Url::parse("http://a/?")->with_query_fields({{"y", "1"}}).text(), "http://a/?y=1");
    EXPECT_EQ(Url::parse("http://a/")->with_query_fields({}).text(), "http://a/");
}

}  // namespace
}  // namespace tavro::net
