/*
 * Checks connector definitions against a running server: the templates it offers must be accepted
 * as they stand and bring the tables they announce, and server settings must loosen the rules for
 * addresses and schedules. Both tests go through an Agent's calls and compare the answers or the
 * texts of refusal.
 */
#include <gmock/gmock.h>

#include "support/connector_spec.h"

namespace tavro {
namespace {

TEST(ConnectorTemplates, PassTheDefinitionUnchangedAndCreateTheTablesTheyName) {
    test::ServerProcess server({{"TAVRO_ALLOW_LOCAL", "1"}, {"CORE_DEFAULT_RIGHTS", "read,schema,destructive"}});
    ASSERT_TRUE(server.healthy());
    test::Agent agent(server, "ana@example.com");
    EXPECT_EQ(agent.call("connector_scaffold", {{"template", "other"}}),
              "unknown template 'other': api_key | hubspot | hubspot_contacts | login_scrape | session_scrape | mcp");

    const auto list = agent.call("connector_scaffold", Json::object());
    ASSERT_EQ(list["templates"].size(), 6U);
    for (const auto& entry : list["templates"]) {
        SCOPED_TRACE(json_text(entry));
        const auto model = agent.call("connector_scaffold", {{"template", entry["template"]}});
        const auto& spec = model["connector_spec"];
        EXPECT_TRUE(spec["streams"][0].contains("types") && spec["streams"][0].contains("batching"));
        // Compares two flags: a template must have exactly one of auth_check and mcp_url.
        EXPECT_NE(spec.contains("auth_check"), spec.contains("mcp_url"));
        test::define_connector(agent, "model", spec);

        const auto& promised = model["tables_to_create"][0];
        const auto table = agent.call("table_describe", {{"table", promised["table"]}});
        // Compares by position over the promised columns; further columns in the table would go
        // unnoticed.
        for (std::size_t i = 0; i < promised["columns"].size(); ++i)
            for (const auto* key : {"name", "type"}) EXPECT_EQ(table["columns"][i][key], promised["columns"][i][key]);
    }
}

TEST(ConnectorSettings, AllowLoopbackAndShorterSchedules) {
    test::ServerProcess server(
        {{"TAVRO_ALLOW_LOCAL", "1"}, {"TAVRO_SCHEDULE_MIN_MINUTES", "2"}, {"CORE_DEFAULT_RIGHTS", "schema"}});
    ASSERT_TRUE(server.healthy());
    test::Agent agent(server, "ana@example.com");
    // Gives the text of the refusal, or an empty one when the definition was accepted.
    const auto refusal = [&](const char* address, int minutes) {
        auto spec = test::connector_spec(address);
        spec["streams"][0]["schedule"] = {{"every_minutes", minutes}};
        return test::error_of([&] { test::define_connector(agent, "shop", spec); });
    };
    EXPECT_EQ(refusal("http://localhost:9", 2), "");
    // The host only begins with localhost, so it is not taken as loopback and needs https.
    EXPECT_EQ(refusal("http://localhost.example.com", 2), "base_url: an https address without credentials");
    // One minute is under the minimum of 2 set above; 525600 is 365 days of 1440 minutes.
    EXPECT_EQ(refusal("http://127.0.0.1:9", 1),
              "stream items: schedule.every_minutes: a whole number from 2 to 525600");
}

}  // namespace
}  // namespace tavro
