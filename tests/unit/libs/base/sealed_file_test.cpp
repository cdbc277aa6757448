/*
 * Appends pieces to a file that is encrypted on disk and has no name in its folder, then reads the
 * whole back. The bytes on disk are reached only through the descriptor that the process keeps
 * open.
 */
#include "base/sealed_file.h"

#include <gmock/gmock.h>

#include <fstream>

#include "support/open_files.h"
#include "support/space.h"

namespace tavro {
namespace {

TEST(SealedFile, LeavesNothingReadableOnTheDisk) {
    const test::TempFolder folder;
    SealedFile file(folder.path() / "body");
    EXPECT_TRUE(is_empty(folder.path())) << "a killed process would leave the file";
    const std::string secret(100'000, 's');
    // The empty piece in the middle must change neither the size nor the content.
    for (const std::string_view piece : {std::string_view(secret), std::string_view(), std::string_view("end")})
        file.append(piece);
    EXPECT_EQ(file.size(), secret.size() + 3);
    EXPECT_EQ(file.whole(), secret + "end");

    const auto on_disk = test::open_files_in(folder.path());
    ASSERT_EQ(on_disk.size(), 1U);
    const auto sealed = read_file(on_disk.front());
    EXPECT_THAT(sealed, testing::Not(testing::HasSubstr("ssssssss")));
    const auto other_byte = static_cast<char>(sealed.front() ^ 1);
    // Opening for both reading and writing keeps the rest of the file, so exactly one byte
    // differs. The stream closes at the end of the statement, before the file is read again.
    std::fstream(on_disk.front(), std::ios::in | std::ios::out | std::ios::binary).put(other_byte);
    EXPECT_THROW(file.whole(), Error) << "what the disk has damaged does not pass for what was sent";
}

}  // namespace
}  // namespace tavro
