// The commands for macOS, against scripts in the place of its tools.

#include <gmock/gmock.h>

#include "app/browsers.h"
#include "app/shell.h"
#include "base/crypto.h"
#include "base/files.h"
#include "base/text.h"
#include "support/space.h"
#include "support/variable.h"

namespace tavro::desktop {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::MatchesRegex;

class MacPlatform : public testing::Test {
  protected:
    // The tool notes its arguments, each followed by "|", and then runs the code.
    void tool(const std::string& name, const std::string& code = "") {
        write_file(home / name, "#!/bin/sh\n{ printf '%s|' " + name + " \"$@\"; echo; } >>\"$HOME/calls\"\n" + code,
                   0700);
    }

    // The calls since the last look.
    std::vector<std::string> calls() {
        if (!fs::exists(home / "calls")) return {};
        const auto text = read_file(home / "calls");
        fs::remove(home / "calls");
        return split(trim(text), '\n');
    }

    std::string install(const std::string& bundle) {
        fs::create_directories(home / "Applications" / bundle);
        return home / "Applications" / bundle;
    }

    const test::TempFolder folder, temporary;
    const fs::path home = folder.path();
    const test::Variable variables[3] = {{"HOME", home}, {"PATH", home}, {"TMPDIR", temporary.path()}};
    InstalledBrowsers browsers{kMacPlatform};
};

TEST_F(MacPlatform, OpensThroughTheOpenTool) {
    const BrowserPage page("https://a.example");
    EXPECT_FALSE(kMacPlatform.open_page(page));
    tool("open", "[ \"$1\" != fails ]");
    EXPECT_TRUE(kMacPlatform.open_page(page));
    EXPECT_TRUE(kMacPlatform.open("a file"));
    EXPECT_FALSE(kMacPlatform.open("fails"));
    EXPECT_TRUE(kMacPlatform.open_in_browser("/Applications/Brave Browser.app", "brave://extensions"));
    EXPECT_THAT(calls(),
                ElementsAre(MatchesRegex("open\\|" + home.string() + "/tavro-link-.*\\.html\\|"), "open|a file|",
                            "open|fails|", "open|-a|/Applications/Brave Browser.app|brave://extensions|"));
}

TEST_F(MacPlatform, CopiesTheBareTextWithoutTheShell) {
    struct UnusedShell : Shell {
        void run(App&) override {}
        void post(std::function<void()>) override {}
        void open_window() override {}
        bool copy_text(const std::string&) override { return false; }
        void exit() override {}
        void restart() override {}
    } shell;
    EXPECT_FALSE(kMacPlatform.copy_text(shell, "/a folder"));
    tool("pbcopy", "/bin/cat >\"$HOME/clipboard\"");
    EXPECT_TRUE(kMacPlatform.copy_text(shell, "/a folder"));
    EXPECT_EQ(read_file(home / "clipboard"), "/a folder");
}

TEST_F(MacPlatform, ListsApplicationFoldersInTheTablesOrder) {
    install("Arc.app");
    install("Google Chrome.app");
    write_file(home / "Applications/Opera.app", "no folder");
    EXPECT_EQ(json_text(browsers.list()),
              R"([{"id":"chrome","name":"Google Chrome","icon":null},{"id":"arc","name":"Arc","icon":null}])");
}

TEST_F(MacPlatform, ConvertsAnIconUntilThatWorksAndLeavesNoFile) {
    const auto arc = install("Arc.app");
    const auto icon = [&] { return browsers.list()[0]["icon"]; };
    const auto listing = "plutil|-extract|CFBundleIconFile|raw|-o|-|" + arc + "/Contents/Info.plist|";
    const auto conversion =
        MatchesRegex("sips.-s.format.png.-Z.64.*/Arc.app/Contents/Resources/app.icns.--out.*/tavro-icon-.{6}.png.");

    tool("sips", "printf image >\"$8\"; exit 1");
    tool("plutil", "echo ../other");
    EXPECT_EQ(icon(), nullptr);
    EXPECT_THAT(calls(), ElementsAre(listing));
    tool("plutil", "echo app.icns");
    EXPECT_EQ(icon(), nullptr);
    EXPECT_THAT(calls(), ElementsAre(listing, conversion));

    tool("sips", "printf image >\"$8\"");
    tool("plutil", "echo ' app'; exit 1");
    EXPECT_EQ(icon(), "data:image/png;base64," + base64("image"));
    EXPECT_THAT(calls(), ElementsAre(listing, conversion));
    EXPECT_EQ(icon(), "data:image/png;base64," + base64("image"));
    EXPECT_THAT(calls(), IsEmpty());
    EXPECT_TRUE(fs::is_empty(temporary.path()));
}

}  // namespace
}  // namespace tavro::desktop
