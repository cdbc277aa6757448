#include <gmock/gmock.h>

#include "support/agent.h"

namespace tavro::test {
namespace {

using testing::HasSubstr;
using testing::Not;

struct Overviews : testing::Test {
    ServerProcess server{Environment{{"CORE_LOCAL", "1"}}};

    void SetUp() override { ASSERT_TRUE(server.healthy()) << server.output(); }

    void add_person(const std::string& email, const std::string& body) {
        ASSERT_EQ(server.send("PUT", "/admin/people/" + email, kAdminToken, body).status, 200);
    }
    net::Response as_person(const std::string& person, const std::string& path) {
        return server.send("GET", path, kServiceToken, "",
                           {{"x-tavro-workspace", "default"}, {"x-tavro-person", person}});
    }
};

std::vector<std::string> keys_of(const net::Response& answer) {
    std::vector<std::string> keys;
    const auto value = parse_json(answer.body).value();
    for (const auto& [key, member] : value.items()) keys.push_back(key);
    return keys;
}

TEST_F(Overviews, TheDataPageComesInPartsFromTheWorkspaceOfTheSlug) {
    server.send("POST", "/local/spaces", kServiceToken, R"({"slug":"shop"})");
    EXPECT_EQ(server.send("POST", "/admin/demo", kAdminToken, "", {{"x-tavro-workspace", "w_shop"}}).status, 200);

    const struct {
        const char* query;
        int status;
        const char* part_of_answer;
    } cases[] = {
        {"part=tables", 200, R"({"tables":[]})"},
        {"part=tables&workspace=shop", 200, R"j("Demo customers (fictional)","column_count":3,"source":null)j"},
        {"part=columns&workspace=shop", 200, R"({"columns":{"demo_customers":[{"name":"id","type":"integer",)"},
        {"part=connectors", 200, R"({"connectors":[]})"},
        {"part=extras", 200, R"({"questions":[],"checks":[]})"},
        {"part=status", 200, R"("names":[],"tab":""}]},"schedules":[]})"},
        {"part=rows&workspace=shop&table=demo_invoices", 200, R"("rows":24,"rows_capped":false})"},
        {"part=rows&workspace=shop&table=demo_revenue_by_country", 200, R"("rows":null)"},
        {"part=rows&table=", 200, R"({"table":"","rows":null,"rows_capped":false})"},
        {"part=rows", 400, "`table` is required"},
        {"part=Tables", 400, "unknown part 'Tables' (connectors, tables, columns, extras, status, rows)"},
    };
    for (const auto& [query, status, part_of_answer] : cases) {
        const auto answer = server.send("GET", std::string("/local/data?") + query, kServiceToken);
        EXPECT_EQ(answer.status, status) << query;
        EXPECT_THAT(answer.body, HasSubstr(part_of_answer)) << query;
    }
    EXPECT_THAT(keys_of(server.send("GET", "/local/overview?workspace=shop", kServiceToken)),
                testing::ElementsAre("space", "tables", "questions", "connectors", "health", "schedules", "inventory"));
}

TEST_F(Overviews, APersonWhoOnlyReadsLearnsNothingThatIsHiddenFromThem) {
    server.send("POST", "/admin/demo", kAdminToken);
    add_person("boss@x", R"({"rights":["read","write","schema","destructive"]})");
    add_person("ana@x", R"({"rights":["read"],"hidden":["demo_invoices"]})");
    Agent boss(server, "boss@x");
    boss.call("check_define",
              {{"name", "unpaid_bills"}, {"table", "demo_invoices"}, {"sql", "SELECT id FROM demo_invoices"}});
    boss.call("check_run", Json::object());
    boss.call("feedback_send", {{"message", "the import of large files is slow"}});

    const auto whole = as_person("boss@x", "/admin/overview");
    EXPECT_THAT(keys_of(whole),
                testing::ElementsAre("space", "people", "connectors", "schedules", "health", "feedback", "audit"));
    EXPECT_THAT(whole.body, HasSubstr("checks failing: unpaid_bills"));
    EXPECT_THAT(as_person("boss@x", "/admin/feedback").body, HasSubstr("large files is slow"));

    add_person("eve@x", R"({"rights":["schema","destructive"],"hidden":["demo_invoices"]})");
    for (const std::string path : {"/admin/overview", "/admin/ui/data?part=tables", "/admin/ui/data?part=extras",
                                   "/admin/people", "/admin/feedback", "/admin/writeback"}) {
        const auto shown = as_person("eve@x", path);
        EXPECT_EQ(shown.status, 200) << path;
        // Her own hidden entries she may know of, but nothing is told of what they hide.
        EXPECT_THAT(shown.body, Not(testing::AnyOf(HasSubstr("unpaid_bills"), HasSubstr("demo_invoices"),
                                                   HasSubstr("large files is slow"))))
            << path;
    }
    EXPECT_THAT(as_person("eve@x", "/admin/ui/data?part=tables").body, HasSubstr("demo_customers"));

    const auto reduced = as_person("ana@x", "/admin/overview");
    EXPECT_THAT(keys_of(reduced), testing::ElementsAre("space", "health", "summary"));
    EXPECT_THAT(reduced.body, Not(HasSubstr("unpaid_bills")));
    EXPECT_EQ(as_person("ana@x", "/admin/ui/data?part=tables").status, 403);
    EXPECT_EQ(as_person("ana@x", "/admin/feedback").status, 403);
}

TEST_F(Overviews, ALookAtThemIsNoAgentCall) {
    // An agent's call would refuse the second name, which has no "@".
    for (const std::string person : {"ana@x", "reporting"}) {
        add_person(person, R"({"rights":["read"]})");
        EXPECT_EQ(as_person(person, "/admin/overview").status, 200) << person;
    }
    EXPECT_THAT(server.send("GET", "/admin/people", kAdminToken).body,
                HasSubstr(R"({"email":"ana@x","rights":["read"],"hidden":[],"last_seen":null})"));
}

}  // namespace
}  // namespace tavro::test
