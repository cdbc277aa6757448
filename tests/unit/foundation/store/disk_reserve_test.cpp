#include "store/disk_reserve.h"

#include <gtest/gtest.h>

#include "support/space.h"

namespace tavro {
namespace {

// What happens on a full disk is tested in tests/server/full_disk.test.mjs.
TEST(DiskReserve, IsTakenAgainAfterAKill) {
    const test::TempFolder folder;
    const auto file = folder.path() / "reserve";
    DiskReserve reserve(folder.path());
    EXPECT_FALSE(std::filesystem::exists(file));
    reserve.renew();
    EXPECT_EQ(std::filesystem::file_size(file), reserve.whole());
    // As a process leaves it that is killed while it uses the room.
    std::filesystem::resize_file(file, 0);
    DiskReserve(folder.path()).renew();
    EXPECT_EQ(std::filesystem::file_size(file), reserve.whole());
}

}  // namespace
}  // namespace tavro
