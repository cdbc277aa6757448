#include <gmock/gmock.h>
#include <signal.h>

#include "base/version.h"
#include "support/crash.h"
#include "support/server.h"

namespace tavro::test {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;

TEST(Start, ServesUntilTheSignalAndOpensItsDataAgain) {
    TempFolder data;
    for (const int stop : {SIGINT, SIGTERM}) {
        ServerProcess server({{"TAVRO_DATA_DIR", data.path()}});
        ASSERT_TRUE(server.healthy()) << server.output();
        EXPECT_EQ(server.send("GET", "/health", "").body,
                  R"({"ok":true,"encrypted_at_rest":true,"version":")" + std::string(kVersion) + R"("})");
        server.signal(stop);
        EXPECT_EQ(server.wait(), 0) << server.output();
    }
}

// What lies in this folder that other users of the machine may use in any way.
std::vector<fs::path> open_to_others(const fs::path& folder) {
    std::vector<fs::path> found;
    for (const auto& entry : fs::recursive_directory_iterator(folder)) {
        // The server may just have removed it.
        const auto status = entry.status();
        if (fs::exists(status) &&
            (status.permissions() & (fs::perms::group_all | fs::perms::others_all)) != fs::perms::none)
            found.push_back(entry.path());
    }
    return found;
}

TEST(Start, KeepsOtherUsersOutOfNewAndOfExistingData) {
    const TempFolder folder;
    const auto data = folder.path() / "data";
    const auto serve_and_look = [&] {
        ServerProcess server({{"TAVRO_DATA_DIR", data}});
        ASSERT_TRUE(server.healthy()) << server.output();
        EXPECT_EQ(server.send("POST", "/admin/backup", kAdminToken).status, 200);
        EXPECT_THAT(open_to_others(folder.path()), testing::IsEmpty());
    };
    serve_and_look();
    for (const auto& entry : fs::recursive_directory_iterator(data))
        fs::permissions(entry, fs::perms::others_read | fs::perms::others_exec, fs::perm_options::add);
    serve_and_look();
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST(Start, ACrashLeavesNoCoreFile) {
    const CoresAllowed allowed;
    ServerProcess server;
    ASSERT_TRUE(server.healthy()) << server.output();
    EXPECT_FALSE(crash_leaves_core(server.pid()));
}
#endif

struct RefusedStart {
    Environment environment;
    const char* message;
};

TEST(Start, RefusesAndSaysWhy) {
    const RefusedStart cases[] = {
        {{{"TAVRO_MASTER_KEY", ""}},
         "TAVRO_MASTER_KEY (or CORE_LOCAL=1 for the keychain, or TAVRO_KEY_STDIN=1) required"},
        {{{"TAVRO_MASTER_KEY", "short"}}, "TAVRO_MASTER_KEY must be at least 32 characters"},
        {{{"TAVRO_KEY_STDIN", "1"}},
         "TAVRO_KEY_STDIN=1: the first line of standard input must be the 64-character master key"},
        {{{"CORE_ADMIN_TOKEN", ""}}, "missing variable CORE_ADMIN_TOKEN"},
        {{{"CORE_SERVICE_TOKEN", std::string(23, 's')}},
         "CORE_SERVICE_TOKEN and CORE_ADMIN_TOKEN: at least 24 characters each, and different"},
        {{{"CORE_SERVICE_TOKEN", kAdminToken}},
         "CORE_SERVICE_TOKEN and CORE_ADMIN_TOKEN: at least 24 characters each, and different"},
        {{{"CORE_PORT", ""}}, "CORE_PORT: invalid port ''"},
        {{{"CORE_WORKSPACE", "../x"}}, "'../x' cannot name a workspace"},
        {{{"CORE_PORT", "65536"}}, "CORE_PORT: invalid port '65536'"},
        {{{"CORE_BIND", "203.0.113.1"}}, "cannot listen on '203.0.113.1': "},
        {{{"CORE_PUBLIC_URL", "tavro.example.com"}}, "CORE_PUBLIC_URL must begin with https:// or http://"},
    };
    for (const auto& [environment, message] : cases) {
        ServerProcess server(environment);
        EXPECT_FALSE(server.healthy());
        EXPECT_EQ(server.wait(), 101) << message;
        EXPECT_NE(server.output().find(message), std::string::npos) << server.output();
    }
}

TEST(Start, ARefusedKeyOrTokenLeavesNoFolder) {
    const TempFolder folder;
    const auto data = folder.path() / "data";
    for (const auto* variable : {"TAVRO_MASTER_KEY", "CORE_SERVICE_TOKEN"}) {
        ServerProcess server({{"TAVRO_DATA_DIR", data}, {variable, "short"}});
        EXPECT_EQ(server.wait(), 101);
        EXPECT_FALSE(fs::exists(data)) << variable;
    }
}

TEST(Start, NamesTheWorkspacesThatALostDefaultOneNoLongerLists) {
    const TempFolder data;
    const auto default_one = data.path() / "ws/default";
    {
        ServerProcess server({{"TAVRO_DATA_DIR", data.path()}});
        ASSERT_TRUE(server.healthy()) << server.output();
        server.send("PUT", "/admin/workspaces/shop", kAdminToken, "{}");
        server.send("POST", "/admin/backup", kAdminToken);
        EXPECT_THAT(server.output(), Not(HasSubstr("warning")));
    }
    const auto remove = [&] { fs::remove_all(default_one); };
    const auto empty = [&] { fs::resize_file(default_one / "warehouse.db", 0); };
    for (const std::function<void()>& lose : {std::function<void()>(remove), std::function<void()>(empty)}) {
        lose();
        ServerProcess server({{"TAVRO_DATA_DIR", data.path()}});
        ASSERT_TRUE(server.healthy()) << server.output();
        EXPECT_THAT(server.output(),
                    HasSubstr("workspace 'default' was missing and begins empty, but there are copies"));
        EXPECT_THAT(server.output(), HasSubstr("workspace 'shop' lies in the data folder, but is neither served"));
    }
}

TEST(Start, RefusesAMisspeltRightOfNewcomers) {
    ServerProcess server(Environment{{"CORE_DEFAULT_RIGHTS", "read write"}});
    EXPECT_FALSE(server.healthy());
    EXPECT_THAT(server.output(), HasSubstr("CORE_DEFAULT_RIGHTS: unknown right 'read write'"));
}

TEST(Start, LeavesHiddenWhatTheLocalOwnerHid) {
    const TempFolder data;
    const Environment settings{{"TAVRO_DATA_DIR", data.path()}, {"CORE_LOCAL", "1"}, {"CORE_DEFAULT_RIGHTS", "read"}};
    {
        ServerProcess server(settings);
        ASSERT_TRUE(server.healthy()) << server.output();
        server.send("PUT", "/admin/people/owner@local.tavro", kAdminToken, R"({"rights":[],"hidden":["pay"]})");
    }
    ServerProcess server(settings);
    ASSERT_TRUE(server.healthy()) << server.output();
    EXPECT_THAT(server.send("GET", "/admin/people", kAdminToken).body,
                HasSubstr(R"("rights":["read"],"hidden":["pay"])"));
}

TEST(Start, TwoServersNeverShareADataFolder) {
    ServerProcess first;
    ASSERT_TRUE(first.healthy());
    ServerProcess second({{"TAVRO_DATA_DIR", first.folder()}});
    EXPECT_FALSE(second.healthy());
    EXPECT_EQ(second.wait(), 101);
    EXPECT_NE(second.output().find("Another server uses the data in " + first.folder().string()), std::string::npos)
        << second.output();
}

}  // namespace
}  // namespace tavro::test
