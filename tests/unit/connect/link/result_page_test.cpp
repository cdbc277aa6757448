/*
 * Checks the HTML page that ends a sign-in: the caller's texts are escaped, the script that closes
 * the window appears only on request, and the tile follows the service's host. The PKCE challenge
 * is checked against a published example.
 */
#include "link/result_page.h"

#include <gmock/gmock.h>

#include "link/pkce.h"

namespace tavro {
namespace {

using testing::HasSubstr;
using testing::Not;

TEST(ResultPage, ShowsTheCallersTextsAsTextAndClosesOnlyWhenAsked) {
    // "{0}" must come out unchanged and not be filled in as a placeholder, and text that already
    // looks escaped is escaped again.
    const auto failure = oauth_result_page({.title = "<script>a</script>", .message = "\"{0}\" &lt;"});
    EXPECT_THAT(failure, HasSubstr("<h1>&lt;script&gt;a&lt;/script&gt;</h1>\n<p>&quot;{0}&quot; &amp;lt;</p>"));
    EXPECT_THAT(failure, HasSubstr("Go back to Tavro and try again."));
    EXPECT_THAT(failure, Not(HasSubstr("<script")));
    EXPECT_THAT(failure, Not(HasSubstr("class=\"badge")));

    const auto success = oauth_result_page({.host = "a.example", .ok = true, .close = true});
    EXPECT_THAT(success, HasSubstr("}, 900);"));
    EXPECT_THAT(success, HasSubstr(R"(<div class="badge" aria-hidden="true">✓)"));
}

TEST(ResultPage, ChoosesTheServicesTileByItsHost) {
    // Case is ignored, and a name counts only as a whole domain, so "notslack.com" gets a plain
    // letter. Leading "mcp." labels are skipped, and "?" stands when nothing is left.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"MCP.SLACK.COM", "#4A154B"},  {"slack.com", "#4A154B"},      {"notslack.com", ">N</div>"},
        {"slack.com.x", ">S</div>"},   {"mcp.mcp.x", ">X</div>"},     {"mcp.", ">?</div>"},
        {"ßeta.example", ">SS</div>"}, {"<b.example", ">&lt;</div>"},
    };
    for (const auto& [host, shown] : cases) EXPECT_THAT(oauth_result_page({.host = host}), HasSubstr(shown)) << host;
}

TEST(Pkce, GivesTheChallengeOfTheStandardsExample) {
    EXPECT_EQ(pkce_challenge("dBjftJeZ4CVP-mB92K27uhbUJU1p1r_wW1gFWFOEjXk"),
              "E9Melhoa2OwvFrEMTJguCHaoeK1t8URWbuGJSstw-cM");
}

}  // namespace
}  // namespace tavro
