#include <gtest/gtest.h>
#include <signal.h>

#include "base/version.h"
#include "support/server.h"

namespace tavro::test {
namespace {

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
        {{{"CORE_PORT", ""}}, "invalid port ''"},
        {{{"CORE_PORT", "65536"}}, "invalid port '65536'"},
    };
    for (const auto& [environment, message] : cases) {
        ServerProcess server(environment);
        EXPECT_FALSE(server.healthy());
        EXPECT_EQ(server.wait(), 101) << message;
        EXPECT_NE(server.output().find(message), std::string::npos) << server.output();
    }
}

}  // namespace
}  // namespace tavro::test
