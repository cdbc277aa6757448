/*
 * Checks that desktop settings survive a bad file, come out in a normal form and are saved byte
 * for byte as expected. Tests write raw text into a temporary folder and compare whole JSON texts.
 * A bad value makes normalized() throw, while load() answers a bad file with the defaults.
 */
#include "core/settings.h"

#include <gtest/gtest.h>

#include "base/files.h"
#include "support/space.h"
#include "support/variable.h"

namespace tavro::test {
namespace {

using desktop::Paths;
using desktop::Settings;

TEST(Settings, AFileThatIsBrokenInAnyWayGivesTheDefaultsAndStaysUntouched) {
    const TempFolder folder;
    const Paths paths{folder.path()};
    for (const char* text : {"", R"(["sales"])", R"({"workspace":"sales"} x)", R"({"workspace":"a","workspace":"b"})",
                             R"({"workspace":"a","\u0077orkspace":"b"})", R"({"workspace":"Sales","data_dir":"/d"})",
                             R"({"workspace":"sales","rights":"read"})", R"({"workspace":"sales","data_dir":null})",
                             "{\"workspace\":\"sales\",\"data_dir\":\"\xff\"}"}) {
        write_file(paths.settings_file(), text);
        EXPECT_EQ(Settings::load(paths).json(), Settings().json()) << text;
        EXPECT_EQ(read_file(paths.settings_file()), text);
    }
}

TEST(Settings, OnlyTheMissingMembersTakeTheirDefaults) {
    const TempFolder folder;
    const Paths paths{folder.path()};
    write_file(paths.settings_file(), R"({"other":{"workspace":1},"rights":[],"workspace":" sales "})");
    EXPECT_EQ(Settings::load(paths).json(), (Settings{"sales", {"read"}}.json()));
}

TEST(Settings, AreNormalizedOrRefusedByTheFirstRuleThatTheyBreak) {
    // The no-break space has to go before the length is checked, or 41 letters would count as 42
    // characters. Rights lose blanks and duplicates, take a fixed order and gain read.
    const Settings untidy{"\u00a0" + std::string(41, 'a'), {"destructive", " write ", "", "write"}, " data "};
    EXPECT_EQ(untidy.normalized().json(),
              (Settings{std::string(41, 'a'), {"read", "write", "destructive"}, "data"}.json()));

    // The right and the folder are wrong here too, so this message proves that the name is checked
    // first.
    for (const auto& name : std::vector<std::string>{"", "Sales", "a-b", "1a", "a b", "é", std::string(42, 'a')}) {
        EXPECT_EQ(
            error_of([&] {
                Settings{name, {"admin"}, ""}.normalized();
            }),
            "invalid space name: a lowercase letter, then lowercase letters, digits or _ (41 characters at most)");
    }
    EXPECT_EQ(error_of([] { Settings{"a", {" Read", "admin"}, ""}.normalized(); }), "unknown right: Read");
    EXPECT_EQ(error_of([] { Settings{"a", {}, " "}.normalized(); }), "enter a folder for the data");
}

TEST(Settings, AreSavedIndentedWithoutAFinalLineFeed) {
    const TempFolder folder;
    // Neither folder exists yet, so save() has to create them.
    const Paths paths{folder.path() / "not/yet"};
    Settings{"sales", {"read", "write"}, "/é\""}.save(paths);
    EXPECT_EQ(read_file(paths.settings_file()),
              "{\n  \"workspace\": \"sales\",\n  \"rights\": [\n    \"read\",\n    \"write\"\n  ],\n"
              "  \"data_dir\": \"/é\\\"\"\n}");
}

TEST(Settings, MovingTheApplicationFolderLeavesTheDataFolder) {
    const Variable home("HOME", "/home/ana"), folder("TAVRO_DATA_APP_DIR", "/elsewhere");
    EXPECT_EQ(Paths::resolve().root, "/elsewhere");
    EXPECT_EQ(Settings().data_dir, "/home/ana/Library/Application Support/Tavro/data");
}

}  // namespace
}  // namespace tavro::test
