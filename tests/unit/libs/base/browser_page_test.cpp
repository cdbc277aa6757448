/*
 * Follows a page written to disk for a browser through its life: it exists while its object does,
 * and is gone afterwards. HOME is redirected to a temporary folder first, because pages are kept
 * there.
 */
#include "base/browser_page.h"

#include <gmock/gmock.h>

#include "base/error.h"
#include "support/space.h"
#include "support/variable.h"

namespace tavro {
namespace {

namespace fs = std::filesystem;

TEST(BrowserPage, LastsAsLongAsItsProgramNeedsIt) {
    const test::TempFolder home;
    const test::Variable variable("HOME", home.path());
    const auto abandoned = home.path() / "tavro-link-1.html", foreign = home.path() / "link-1.html";
    write_file(abandoned, "https://a.example/?state=1");
    write_file(foreign, "a");
    fs::path shown;
    {
        const BrowserPage page("https://a.example/?state=2");
        shown = page.command("/usr/bin/open", {}).at(1);
        // The cleanup has to tell three files apart: the page in use, a leftover with the
        // program's prefix, and a file of someone else.
        BrowserPage::remove_abandoned();
        EXPECT_TRUE(fs::exists(shown) && fs::exists(foreign));
        EXPECT_FALSE(fs::exists(abandoned));
    }
    EXPECT_FALSE(fs::exists(shown));
    const test::Variable missing("HOME", home.path() / "missing");
    EXPECT_THROW(BrowserPage("https://a.example"), Error);
    // Without a home folder the cleanup must pass quietly, although making a page throws.
    BrowserPage::remove_abandoned();
}

}  // namespace
}  // namespace tavro
