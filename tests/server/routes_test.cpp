#include <gmock/gmock.h>

#include "support/eventually.h"
#include "support/server.h"

namespace tavro::test {
namespace {

using testing::HasSubstr;
using testing::Not;

// One server for all; each test uses people and workspaces of its own.
struct Routes : testing::Test {
    static void SetUpTestSuite() {
        server_ = std::make_unique<ServerProcess>(Environment{{"CORE_LOCAL", "1"}});
        ASSERT_TRUE(server_->healthy()) << server_->output();
    }
    static void TearDownTestSuite() { server_.reset(); }
    static inline std::unique_ptr<ServerProcess> server_;
    ServerProcess& server = *server_;

    net::Response as_person(const std::string& method, const std::string& path, const std::string& person) {
        return server.send(method, path, kServiceToken, "",
                           {{"x-tavro-workspace", "default"}, {"x-tavro-person", person}});
    }
};

struct Exchange {
    const char *method, *path;
    std::string token, body;
    int status;
    const char* answer;
};

TEST_F(Routes, MatchPathsMethodsAndTokens) {
    const Exchange cases[] = {
        {"GET", "/nothing", "", "", 404, ""},
        {"GET", "/health/", "", "", 404, ""},
        {"GET", "/", "", "", 302, ""},
        {"HEAD", "/health", "", "", 200, ""},
        {"DELETE", "/health", "", "", 405, ""},
        {"GET", "/admin/people", "", "", 401, ""},
        {"GET", "/admin/people", "wrong", "", 401, ""},
        {"GET", "/admin/people", kServiceToken, "", 401, ""},
        {"PUT", "/admin/people/a@x", "", "no json", 400, "Failed to parse the request body as JSON"},
        {"PUT", "/admin/people/a@x", kAdminToken, "", 415, "Expected request with `Content-Type: application/json`"},
        {"PUT", "/admin/people/a%ff", kAdminToken, "{}", 400, "Invalid URL: Invalid UTF-8 in `email`"},
        {"PUT", "/admin/people/Ana%40X", kAdminToken, R"({"rights":["read",7,"write"]})", 200,
         R"({"email":"ana@x","rights":["read","write"],"hidden":[]})"},
        {"PUT", "/admin/people/b@x", kAdminToken, R"({"rights":["admin"]})", 400,
         R"j({"error":"unknown right 'admin' (valid: read, write, schema, destructive, govern, push)"})j"},
        {"DELETE", "/admin/people/nobody@x", kAdminToken, "", 200, R"({"removed":0})"},
        {"GET", "/admin/ui/favicon", kAdminToken, "", 200, R"({"icon":null})"},
        {"GET", "/local/favicon?host=127.0.0.1", kServiceToken, "", 200, R"({"icon":null})"},
        {"PUT", "/provision/shop", kServiceToken, "{}", 401, ""},
        {"PUT", "/provision/shop", kProvisionToken, R"({"owner":" Bo@X "})", 200,
         R"({"workspace":"shop","owner":"bo@x","encrypted_at_rest":true})"},
        {"PUT", "/provision/none/people/a@x", kProvisionToken, "{}", 400,
         R"({"error":"workspace 'none' is not provisioned on this server"})"},
        {"GET", "/admin/workspaces", kAdminToken, "", 200,
         R"({"workspaces":["default","shop"],"choices":[{"workspace":"default","called":"default"},)"
         R"({"workspace":"shop","called":"shop"}]})"},
        {"POST", "/local/spaces", kServiceToken, R"({"slug":" sales-eu "})", 200,
         R"({"slug":"sales-eu","space":"w_sales_eu","encrypted_at_rest":true})"},
        {"POST", "/local/track", kServiceToken, R"({"action":"backup_now","outcome":"ok"})", 204, ""},
        {"POST", "/local/track", kServiceToken, R"({"action":"console_open"})", 400, ""},
        {"POST", "/admin/track", kAdminToken, R"({"action":"console_open"})", 204, ""},
    };
    for (const auto& [method, path, token, body, status, answer] : cases) {
        const auto response = server.send(method, path, token, body);
        EXPECT_EQ(response.status, status) << method << " " << path;
        EXPECT_EQ(response.body, answer) << method << " " << path;
    }
    EXPECT_EQ(server.send("DELETE", "/health", "").headers.find("allow"), "GET, HEAD");
    EXPECT_EQ(server.send("GET", "/", "").headers.find("location"), "console");
    EXPECT_EQ(server.send("GET", "/console/", "").body, server.send("GET", "/console", "").body);
}

TEST_F(Routes, ServeTheIconThatAgentsAreToldOf) {
    EXPECT_THAT(server.send("GET", "/icon.png", "").body, testing::StartsWith("\x89PNG"));
}

TEST_F(Routes, APersonPassesByTheirRightsAndARefusalIsAudited) {
    server.send("PUT", "/admin/people/reader@x", kAdminToken, R"({"rights":["read"]})");
    server.send("PUT", "/admin/people/manager@x", kAdminToken, R"({"rights":["destructive","schema"]})");
    EXPECT_EQ(server.send("PUT", "/admin/people/reader@x", kAdminToken, R"({"rights":["rule"]})").status, 400);
    EXPECT_EQ(as_person("GET", "/admin/people", "Manager@X").status, 200);
    EXPECT_EQ(as_person("GET", "/admin/people", "reader@x").body, R"({"error":"forbidden"})");
    EXPECT_EQ(as_person("POST", "/admin/backup", "manager@x").status, 403);
    EXPECT_EQ(as_person("GET", "/admin/people", "m\xC3\xA9@x").body,
              R"({"error":"header x-tavro-person: only visible ASCII characters"})");
    EXPECT_EQ(server
                  .send("GET", "/admin/people", kServiceToken, "",
                        {{"x-tavro-person", "manager@x"}, {"X-Tavro-Person", "reader@x"}})
                  .body,
              R"({"error":"header x-tavro-person: given more than once"})");
    EXPECT_EQ(server
                  .send("GET", "/admin/people", kServiceToken, "",
                        {{"x-tavro-workspace", "none"}, {"x-tavro-person", "manager@x"}})
                  .body,
              R"({"error":"unknown workspace"})");

    Store store(server.folder(), "default", kMasterKey);
    // An answer does not wait until a busy writer has recorded it.
    const auto audited = [&](const char* actor, const char* action, const char* outcome) {
        return eventually([&] {
            return store_reader(store)->count(
                       "SELECT count(*) FROM _tavro_audit WHERE actor=? AND tool=? AND trim(outcome||' '||summary)=?",
                       actor, action, outcome) == 1;
        });
    };
    EXPECT_TRUE(audited("reader@x", "console_people", "refused"));
    EXPECT_TRUE(audited("manager@x", "console_backup", "refused"));
    EXPECT_TRUE(audited("administrator", "console_people_set", "ok reader@x"));
    EXPECT_TRUE(audited("administrator", "console_people_set", "refused reader@x"));
}

TEST(Guards, OnlyWrongTokensShutTheProvisioningDoor) {
    ServerProcess server;
    ASSERT_TRUE(server.healthy()) << server.output();
    const auto provision = [&](const std::string& token) {
        return server.send("PUT", "/provision/a", token, "{}").status;
    };
    for (int i = 0; i < 12; ++i) server.send("GET", "/admin/people", kServiceToken);
    EXPECT_EQ(provision(kProvisionToken), 200);
    for (int i = 0; i < 10; ++i) EXPECT_EQ(provision("wrong"), 401);
    EXPECT_EQ(provision(kProvisionToken), 401);
    EXPECT_EQ(server.send("GET", "/admin/people", kAdminToken).status, 200);
    EXPECT_EQ(server.send("POST", "/local/backup", kServiceToken).status, 404) << "not in local mode";
}

TEST(Guards, ARefusedTokenIsLoggedWithoutItsText) {
    ServerProcess server;
    ASSERT_TRUE(server.healthy()) << server.output();
    server.send("PUT", "/admin/teams/Sales", "mistyped-token", "{}");
    server.send("POST", "/mcp", kAdminToken, "{}");
    const auto log = server.output();
    EXPECT_THAT(log, HasSubstr("refused PUT /admin/teams/{team}, which came with an unknown token"));
    EXPECT_THAT(log, HasSubstr("refused POST /mcp, which came with the administrator's token"));
    for (const auto& token : {std::string("mistyped-token"), std::string(kAdminToken)})
        EXPECT_THAT(log, Not(HasSubstr(token)));
}

TEST_F(Routes, ABackupIsAFileInTheWorkspacesFolder) {
    const auto answer = server.send("POST", "/admin/backup", kAdminToken);
    ASSERT_EQ(answer.status, 200) << answer.body;
    const auto name = parse_json(answer.body)->at("backup").get<std::string>();
    EXPECT_TRUE(std::filesystem::exists(server.folder() / "backups" / "default" / name)) << name;
}

}  // namespace
}  // namespace tavro::test
