#include "sign_in/refresh_tokens.h"

#include "provider/oauth_sign_in.h"
#include "support/counted_syncs.h"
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

TEST_F(RefreshTokensTest, APowerCutTakesNoneBack) {
    const Json auth = {{"kind", "oauth2"},
                       {"grant", "authorization_code"},
                       {"secret", nullptr},
                       {"client_id_secret", "token"},
                       {"client_secret_secret", "token"},
                       {"authorize_url", provider.url("/authorize")},
                       {"token_url", provider.url("/token")}};
    define("", "{}", json_text({{"auth", auth}}).c_str());
    connect();
    provider.on("/token", Reply::json({{"access_token", "a"}, {"refresh_token", "of a new sign-in"}}));
    const std::string link = connector_oauth_start(Caller::administrator(store), "crm", "default", "")["authorize_url"];
    const auto query = net::Url::parse(link)->query().value();
    std::optional<CountedSyncs> syncs;
    with_writer(store, "ana", [&](db::Connection& db) { syncs.emplace(db); });
    connector_oauth_callback(state.providers, store, {.state = *net::query_value(query, "state"), .code = "c"}, {});
    EXPECT_EQ(stored(), "of a new sign-in");
    EXPECT_GE(syncs->take(), 1);
}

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
