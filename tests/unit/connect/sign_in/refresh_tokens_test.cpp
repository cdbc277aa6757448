#include "sign_in/refresh_tokens.h"

#include "support/eventually.h"
#include "support/full_disk.h"
#include "support/run_space.h"

namespace tavro::test {
namespace {

struct RefreshTokensTest : RunSpace {
    RefreshTokens tokens;

    void SetUp() override {
        define("");
        connect();
        merge("first");
    }
    void merge(const std::string& token) {
        with_writer(store, "admin", [&](db::Connection& db) {
            connection_secrets_merge(db, "crm", "default", {{kRefreshToken, token}});
        });
    }
    std::string stored() { return secret_value(read_connection(store, "crm", "default").secrets, kRefreshToken); }
    void replace(const std::string& given) {
        tokens.replace(store, read_connection(store, "crm", "default"), stored(), given);
    }
    std::string newest() { return tokens.newest({"default", "crm", "default"}, stored()); }
};

TEST_F(RefreshTokensTest, AFullDiskLosesNone) {
    {
        const FullDisk full;
        replace("second");
        EXPECT_EQ(stored(), "first");
        EXPECT_EQ(newest(), "second");
        replace("third");
        EXPECT_EQ(newest(), "third");
    }
    EXPECT_TRUE(eventually([&] { return stored() == "third"; }));
    EXPECT_EQ(newest(), "third");
    replace("fourth");
    EXPECT_EQ(stored(), "fourth");
}

// Whoever makes room on the disk often restarts the program then.
TEST_F(RefreshTokensTest, AStopStoresTheOneThatStillWaits) {
    {
        RefreshTokens ending;
        const FullDisk full;
        ending.replace(store, read_connection(store, "crm", "default"), "first", "second");
        const auto first_try = store.last_write();
        ASSERT_TRUE(eventually([&] { return store.last_write() != first_try; }));
    }
    EXPECT_EQ(stored(), "second");
}

TEST_F(RefreshTokensTest, ANewSignInCountsMoreThanATokenThatWaits) {
    {
        const FullDisk full;
        replace("second");
    }
    merge("signed in anew");
    EXPECT_EQ(newest(), "signed in anew");
    EXPECT_TRUE(eventually([&] { return tokens.newest({"default", "crm", "default"}, "first") == "first"; }));
    EXPECT_EQ(stored(), "signed in anew");
}

}  // namespace
}  // namespace tavro::test
