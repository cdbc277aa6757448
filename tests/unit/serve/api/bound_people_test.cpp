#include "provider/oauth_sign_in.h"
#include "support/routes.h"
#include "unit/connect/writeback/writeback_space.h"

namespace tavro::test {
namespace {

using testing::Not;

constexpr const char* kBob = "bob@example.com";

enum class Bound { by_hidden_entries, by_team_policy };

// Bob manages the workspace, and the table `items` of the connector `crm` is kept from him. A change of it waits in the
// outbox, and its write-back is on.
struct BoundPeople : WritebackSpace, testing::WithParamInterface<Bound> {
    Routes routes{state};

    void SetUp() override {
        start({{"schedule", {{"every_minutes", 60}}}});
        EXPECT_EQ(call_on_stream("connector_run", {{"connection", "default"}})["status"], "ok");
        sql("UPDATE items SET name='omicron' WHERE id='a'");
        execute("INSERT INTO _tavro_teams(name) VALUES('North')");
        Server::policy("north", "team", "North", R"({"tables":{"items":{"rows":"id='omicron'","columns":{}}}})");
        execute(
            "INSERT INTO _tavro_transforms(name,title,purpose,code,hash,state) VALUES('cut','','','omicron','','off')");
        const bool hidden = GetParam() == Bound::by_hidden_entries;
        become(kBob, {"schema", "destructive", "push"},
               hidden ? std::vector<std::string>{"items"} : std::vector<std::string>());
        if (!hidden) join_team("North", kBob);
    }

    std::string sent(const std::string& method, const std::string& path, const std::string& body) {
        const auto answer = routes.send(kBob, method, path, body);
        return std::to_string(answer.status) + " " + answer.body;
    }
};

TEST_P(BoundPeople, ChangeAndReadNothingThatIsKeptFromThem) {
    const std::string partly_seen =
                          "400 {\"error\":\"connector 'crm' reads data that your rights or your access policy",
                      needs_govern = "400 {\"error\":\"right 'govern' missing",
                      undecided = "400 {\"error\":\"something is kept from you",
                      no_entry = R"(400 {"error":"no outbox entry 1"})";
    const struct {
        const char *method, *path, *body;
        std::string answer;
    } cases[] = {
        {"POST", "/admin/outbox/1/cancel", "{}", no_entry},
        {"POST", "/admin/outbox/1/retry", "{}", no_entry},
        {"POST", "/admin/outbox/1/take_theirs", "{}", no_entry},
        {"PUT", "/admin/writeback/crm/items", R"({"enabled":false})", partly_seen},
        {"PUT", "/admin/schedules/crm/items", R"({"enabled":true})", partly_seen},
        {"POST", "/admin/connections", R"({"action":"schedule_enable","connector":"crm","stream":"items"})",
         partly_seen},
        {"POST", "/admin/connections", R"({"action":"schedule","connector":"crm","stream":"items"})", partly_seen},
        {"PUT", "/admin/connectors/crm/secrets", R"({"values":{"token":"of another account"}})", partly_seen},
        {"POST", "/admin/connections", R"({"action":"save","connector":"crm","label":"Mine"})", partly_seen},
        {"POST", "/admin/connections", R"({"action":"delete","connector":"crm","connection":"default"})", partly_seen},
        {"POST", "/admin/connections", R"({"action":"default","connector":"crm","connection":"default"})", partly_seen},
        {"GET", "/admin/transforms", "", needs_govern},
        {"PUT", "/admin/transforms/cut", R"({"enabled":false})", undecided},
        {"PUT", "/admin/packs/anonymization", R"({"enabled":true,"hooks":["policy"]})", undecided},
        {"GET", "/admin/policies/north", "", undecided},
        {"GET", "/admin/teams", "", needs_govern},
        {"GET", "/admin/ui/connectors", "", R"(200 {"connectors":[{"name":"crm")"},
    };
    for (const auto& [method, path, body, answer] : cases) {
        const auto told = sent(method, path, body);
        EXPECT_THAT(told, StartsWith(answer)) << method << " " << path;
        EXPECT_THAT(told, Not(testing::AnyOf(HasSubstr("omicron"), HasSubstr("\"items\"")))) << method << " " << path;
    }
    EXPECT_EQ(entries(), "queued");
    EXPECT_EQ(rows("SELECT state FROM _tavro_writeback"), "on");
    EXPECT_EQ(rows("SELECT enabled FROM _tavro_connector_schedule"), "0");

    // A person's check would lift the refusal, and send what waits in the outbox.
    execute(
        "INSERT OR REPLACE INTO _tavro_connections(connector,connection,label,sign_in_refusal) "
        "VALUES('crm','default','Main','refused')");
    EXPECT_THAT(sent("POST", "/admin/connections", R"({"action":"check","connector":"crm","connection":"default"})"),
                StartsWith(partly_seen));
    EXPECT_EQ(rows("SELECT sign_in_refusal FROM _tavro_connections"), "refused");
    // The route for this is the administrator's, so the operation is asked itself.
    EXPECT_THAT(error_of([&] {
                    connector_oauth_start({store, stored_person(store, kBob)}, "crm", "default", "");
                }),
                StartsWith("connector 'crm' reads data"));
}

INSTANTIATE_TEST_SUITE_P(, BoundPeople, testing::Values(Bound::by_hidden_entries, Bound::by_team_policy),
                         [](const auto& info) {
                             return info.param == Bound::by_team_policy ? "ByATeamPolicy" : "ByHiddenEntries";
                         });

struct PeopleWhoSeeAPart : WritebackSpace {
    Routes routes{state};
};

TEST_F(PeopleWhoSeeAPart, SettleInTheConsoleWhatItShowsThem) {
    start();
    sql("UPDATE items SET name='Zoe' WHERE id='a'");
    const auto shown = [&](const char* hidden) {
        become(kBob, {"schema", "destructive", "push"}, {hidden});
        return members(json(routes.send(kBob, "GET", "/admin/writeback").body), {"outbox"});
    };
    EXPECT_EQ(shown("items.size"), "[[]]");
    EXPECT_THAT(routes.send(kBob, "POST", "/admin/outbox/1/cancel").body, HasSubstr("something is kept from you"));
    EXPECT_EQ(entries(), "queued");
    EXPECT_THAT(shown("notes"), HasSubstr("Zoe"));
    EXPECT_EQ(routes.send(kBob, "POST", "/admin/outbox/1/cancel").status, 200);
}

// Of two people who manage a workspace in which nothing is kept from them, one may send changes to providers.
struct UnboundPeople : WritebackSpace {
    Routes routes{state};
};

TEST_F(UnboundPeople, SettleTheOutboxOnlyWithTheRightToSend) {
    start();
    sql("UPDATE items SET name='Zoe' WHERE id='a'");
    person_set(store, kBob, std::vector<std::string>{"schema", "destructive"}, {});
    EXPECT_THAT(routes.send(kBob, "POST", "/admin/outbox/1/cancel").body, HasSubstr("right 'push' missing"));
    EXPECT_EQ(entries(), "queued");
    person_set(store, kBob, std::vector<std::string>{"schema", "destructive", "push"}, {});
    EXPECT_EQ(routes.send(kBob, "POST", "/admin/outbox/1/cancel").status, 200);
    EXPECT_EQ(rows("SELECT error FROM _tavro_outbox"), "cancelled by bob@example.com");
}

}  // namespace
}  // namespace tavro::test
