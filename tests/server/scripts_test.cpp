#include <gmock/gmock.h>

#include "support/server.h"

namespace tavro::test {
namespace {

using testing::HasSubstr;

struct Scripts : testing::Test {
    ServerProcess server;

    void SetUp() override {
        ASSERT_TRUE(server.healthy()) << server.output();
        server.send("PUT", "/admin/people/boss@x", kAdminToken,
                    R"({"rights":["read","govern","schema","destructive"]})");
    }
    std::string as_boss(const std::string& method, const std::string& path, const std::string& body) {
        return server
            .send(method, path, kServiceToken, body, {{"x-tavro-workspace", "default"}, {"x-tavro-person", "boss@x"}})
            .body;
    }
    std::string call_tool(const std::string& name, const std::string& arguments) {
        return as_boss("POST", "/mcp",
                       R"({"jsonrpc":"2.0","id":1,"method":"tools/call","params":{"name":")" + name +
                           R"(","arguments":)" + arguments + "}}");
    }
};

TEST_F(Scripts, APersonSwitchesOnWhatAnAgentAskedFor) {
    const std::string path = "/admin/transforms/initial_only";
    EXPECT_EQ(server.send("PUT", path, kAdminToken, "{}").body, R"({"error":"no transform 'initial_only'"})");

    call_tool("extension_transform_define",
              R"({"name":"initial_only","code":"function transform(v) { return v[0]; }"})");
    EXPECT_THAT(as_boss("PUT", path, R"({"enabled":true})"), HasSubstr("no clean test of this version"));
    EXPECT_THAT(call_tool("extension_transform_test", R"({"name":"initial_only","samples":["Byron"]})"),
                HasSubstr(R"(\"output\":\"B\")"));
    call_tool("extension_transform_request_enable", R"({"name":"initial_only","samples":["Byron"]})");
    EXPECT_EQ(as_boss("PUT", path, R"({"enabled":true,"hash":"of earlier code"})"),
              R"({"error":"the code of 'initial_only' changed since it was shown: read it again"})");

    EXPECT_THAT(as_boss("PUT", path, R"({"enabled":true,"by":"somebody else"})"),
                HasSubstr(R"("enabled_by":"boss@x")"));
    EXPECT_THAT(server.send("PUT", path, kAdminToken, R"({"enabled":true,"by":"Ana"})").body,
                HasSubstr(R"("enabled_by":"Ana")"));
    EXPECT_THAT(as_boss("PUT", path, R"({"enabled":"yes"})"), HasSubstr(R"("state":"off")"));
}

TEST_F(Scripts, APersonGrantsTheHooksOfAPack) {
    const std::string path = "/admin/packs/anonymization";
    EXPECT_THAT(as_boss("PUT", path, R"({"enabled":true,"hooks":["policy",3,"fetch"]})"),
                HasSubstr(R"("granted_hooks":["policy","fetch"])"));
    EXPECT_THAT(server.send("PUT", path, kAdminToken, R"({"enabled":1,"hooks":["policy"]})").body,
                HasSubstr(R"("state":"off")"));
    EXPECT_THAT(call_tool("extension_pack_list", "{}"), HasSubstr("anonymization.pseudonym"));
}

}  // namespace
}  // namespace tavro::test
