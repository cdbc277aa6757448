#include "hub/companion_folder.h"

#include <gmock/gmock.h>

#include <future>

#include "base/files.h"
#include "support/space.h"

namespace tavro::test {
namespace {

namespace fs = std::filesystem;

struct CompanionFolder : testing::Test {
    TempFolder folder;
    const fs::path root = folder.path();

    void put(const fs::path& file) {
        fs::create_directories((root / file).parent_path());
        write_file(root / file, "x");
    }
    std::set<std::string> installed() {
        std::set<std::string> files;
        for (const auto& entry : fs::recursive_directory_iterator(root / "home"))
            if (entry.is_regular_file()) files.insert(entry.path().lexically_relative(root / "home"));
        return files;
    }
};

TEST_F(CompanionFolder, IsSoughtBesideTheProgramAndSixFoldersUp) {
    put("apps/extension/manifest.json");
    EXPECT_EQ(companion_source(root / "tavro-core"), root / "apps/extension");
    EXPECT_EQ(companion_source(root / "1/2/3/4/5/tavro-core"), root / "apps/extension");
    EXPECT_EQ(companion_source(root / "1/2/3/4/5/6/tavro-core"), std::nullopt);
    put("companion/readme");
    EXPECT_EQ(companion_source(root / "tavro-core"), root / "apps/extension");
    put("companion/manifest.json");
    EXPECT_EQ(companion_source(root / "tavro-core"), root / "companion");
}

TEST_F(CompanionFolder, IsReplacedAsAWholeOrNotAtAll) {
    for (const char* file : {"manifest.json", ".env", "node_modules/a.js", "js/test/a.js", "js/tests/a.js"})
        put(fs::path("source") / file);
    put("home/extension/old.js");
    put("home/extension.new/left.js");
    const CompanionFolders folders{.source = root / "source", .target = root / "home"};
    const auto install = [&] { return companion_extension_install(folders); };
    const std::set<std::string> copy = {"extension/manifest.json", "extension/js/tests/a.js"};

    std::vector<std::future<std::optional<fs::path>>> at_once;
    for (int i = 0; i < 8; ++i) at_once.push_back(std::async(std::launch::async, install));
    for (auto& result : at_once) EXPECT_EQ(result.get(), root / "home/extension");
    EXPECT_EQ(installed(), copy);

    fs::remove_all(root / "source");
    EXPECT_EQ(install(), std::nullopt);
    EXPECT_EQ(installed(), copy);
}

}  // namespace
}  // namespace tavro::test
