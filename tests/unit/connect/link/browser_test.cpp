/*
 * Runs `show_folder` against shell scripts that succeed only for the expected arguments, so the
 * result shows which arguments the program's file name selected.
 */
#include "link/browser.h"

#include <gtest/gtest.h>

#include "support/space.h"

namespace tavro::test {
namespace {

TEST(OpenCommand, ShowsAFolderInTheWayOfItsSystem) {
    const TempFolder folder;
    for (const auto& [program, arguments] : {std::pair{"open", "-R /a b"}, {"xdg-open", "/a b"}}) {
        const auto opener = folder.path() / program;
        write_file(opener, "#!/bin/sh\n[ \"$*\" = '" + std::string(arguments) + "' ]\n", 0700);
        EXPECT_TRUE(OpenCommand{opener}.show_folder("/a b")) << program;
        EXPECT_FALSE(OpenCommand{opener}.show_folder("/other")) << program;
    }
}

}  // namespace
}  // namespace tavro::test
