/*
 * Drives a running server over HTTP and through agent tool calls to check how a team policy moves
 * from proposal to approval and retirement, and what the team's members can read meanwhile. The
 * fixture creates tables through a Store opened on the server's folder, then sets up people and
 * teams through admin routes. Gus proposes, tests and requests in that order; the link in the last
 * answer carries the token that the approve route needs. Ana's queries before and after a decision
 * show whether the policy binds her.
 */
#include <gmock/gmock.h>
#include <re2/re2.h>

#include "catalog/history.h"
#include "support/agent.h"
#include "support/curious_queries.h"
#include "support/eventually.h"
#include "support/policy_space.h"

namespace tavro::test {
namespace {

using testing::HasSubstr;

// A server with people's own tables. Ana is a member of Sales; Gus governs, and can do nothing else.
struct PolicyRoad : testing::Test {
    // Members are built in this order and destroyed in reverse, so the server runs before the
    // agent that is built from it and outlives it.
    ServerProcess server;
    Agent ana{server, "ana@example.com"};

    PolicyRoad() {
        // A fatal assertion cannot be used in a constructor, so an unhealthy server is only
        // reported here and the set-up goes on.
        EXPECT_TRUE(server.healthy()) << server.output();
        // Opens the running server's folder directly, so the tables exist without a request having
        // made them.
        Store store(server.folder(), "default", kMasterKey);
        create_policy_tables(store);
        admin("PUT", "/admin/people/gus@example.com", {{"rights", {"govern"}}});
        // The boss approves policies below with these two rights and without govern, so proposing
        // and approving stay in different hands.
        admin("PUT", "/admin/people/boss@example.com", {{"rights", {"destructive", "schema"}}});
        admin("PUT", "/admin/teams/Sales", {{"members", {"ana@example.com"}}});
    }

    // Sends no person header, unlike as_boss. That matters once the boss is bound by a policy: the
    // same decision is then refused to the boss and accepted from here.
    Json admin(const std::string& method, const std::string& path, const Json& body = Json::object()) {
        return answer(server.send(method, path, kAdminToken, json_text(body)));
    }
    Json as_boss(const std::string& method, const std::string& path, const Json& body = Json::object()) {
        return answer(server.send(method, path, kServiceToken, json_text(body),
                                  {{"x-tavro-workspace", "default"}, {"x-tavro-person", "boss@example.com"}}));
    }
    // A body that is not JSON becomes a JSON string, so callers can search plain text and
    // structured answers in the same way.
    static Json answer(const net::Response& response) { return parse_json(response.body).value_or(response.body); }

    Json gus(const std::string& name, const Json& arguments) {
        return Agent(server, "gus@example.com").call(name, arguments);
    }

    // Ana's rows, or the sentence that she gets instead.
    std::string read(std::string_view sql) {
        // The tool answers a refusal as a string and a result as an object. Rows become compact
        // JSON text, so a count of three reads "[[3]]".
        const auto result = ana.call("sql_query", {{"sql", sql}});
        return result.is_string() ? result.get<std::string>() : json_text(result.at("rows"));
    }

    // The steps build on each other: the request's answer supplies the version and link for the
    // approval. A failed ASSERT leaves only this helper, so the calling test would go on without
    // an active policy.
    void activate_sales() {
        gus("policy_propose", {{"name", "sales"},
                               {"kind", "team"},
                               {"principal", "Sales"},
                               {"text", "Sales sees the people and orders of its region"},
                               {"spec", *parse_json(kSalesPolicy)}});
        gus("policy_test", {{"name", "sales"}});
        const auto request = gus("policy_request_activation", {{"name", "sales"}});
        ASSERT_EQ(admin("POST", "/admin/policies/sales/approve", decision(request))["active"], true);
    }

    // The body of the decision that a link allows.
    static Json decision(const Json& request) {
        // The token is what follows the last slash: a link ending in "sales/1/abc" gives "abc".
        // The version is taken from the answer's own field, not from the link.
        const auto link = request.at("approval_link").get<std::string>();
        return {{"version", request.at("version")}, {"token", link.substr(link.rfind('/') + 1)}};
    }
};

TEST_F(PolicyRoad, NobodyDecidesOnWhatBindsThem) {
    activate_sales();
    // The policy now binds the boss too, which is what turns the next three requests into
    // refusals.
    admin("PUT", "/admin/teams/Sales", {{"members", {"ana@example.com", "boss@example.com"}}});
    const auto request = gus("policy_retire", {{"name", "sales"}});
    const auto refusal = HasSubstr("something is kept from you");
    EXPECT_THAT(json_text(as_boss("POST", "/admin/policies/sales/approve", decision(request))), refusal);
    EXPECT_THAT(json_text(as_boss("GET", "/admin/policies/sales")), refusal);
    // Emptying the team would release the boss from the policy, so changing the membership is
    // refused like deciding on the policy itself.
    EXPECT_THAT(json_text(as_boss("PUT", "/admin/teams/Sales", {{"members", Json::array()}})), refusal);
    // The decision that the boss was refused still works here, so a refused attempt does not use
    // up the request.
    EXPECT_EQ(admin("POST", "/admin/policies/sales/approve", decision(request))["retired"], true);
}

TEST_F(PolicyRoad, WhyOneIsBrokenIsToldOnlyToThoseWhoSeeEverything) {
    activate_sales();
    {
        Store store(server.folder(), "default", kMasterKey);
        // Writes the broken state straight into the table, so the test needs no real schema change
        // to get a reason that names a column.
        with_writer(store, "system", [](db::Connection& db) {
            db.run("UPDATE _tavro_policies SET broken=1, broken_reason='salaries: no such column: amount'");
        });
    }
    EXPECT_THAT(json_text(as_boss("GET", "/admin/policies")), HasSubstr("amount"));
    // Hiding one table from the boss is enough to lose the reason. The flag itself stays visible,
    // so the boss still learns that the policy needs attention.
    admin("PUT", "/admin/people/boss@example.com", {{"rights", {"destructive", "schema"}}, {"hidden", {"salaries"}}});
    const auto shown = as_boss("GET", "/admin/policies")["policies"][0];
    EXPECT_EQ(shown["broken"], true);
    EXPECT_EQ(shown["broken_reason"], nullptr);
}

TEST_F(PolicyRoad, FromTheProposalToTheQueriesOfACuriousMember) {
    EXPECT_EQ(read("SELECT count(*) FROM salaries"), "[[3]]");
    const auto proposed = gus("policy_propose", {{"name", "sales reads"},
                                                 {"kind", "team"},
                                                 {"principal", "Sales"},
                                                 {"text", "Sales sees the people and orders of its region"},
                                                 {"spec", *parse_json(kSalesPolicy)}});
    ASSERT_EQ(proposed["valid"], true) << proposed;
    const auto tested = gus("policy_test", {{"name", "sales reads"}});
    ASSERT_EQ(tested["passed"], true) << tested;
    const auto request = gus("policy_request_activation", {{"name", "sales reads"}});
    // The link holds the workspace, the percent-encoded policy name and the version, here 1. The
    // token follows the last slash and differs from run to run, so only the part before it is
    // compared.
    EXPECT_THAT(request["approval_link"].get<std::string>(),
                HasSubstr(server.url("/console#policy=default/sales%20reads/1/")));
    EXPECT_EQ(read("SELECT count(*) FROM salaries"), "[[3]]") << "no person approved yet";

    const auto waiting = as_boss("GET", "/admin/policies");
    EXPECT_EQ(waiting["pending"][0]["policy"], "sales reads");
    EXPECT_EQ(waiting["policies"][0]["latest_status"], "pending");
    // A version that is not a number does not make the request fail; the waiting activation is
    // still shown.
    EXPECT_EQ(as_boss("GET", "/admin/policies/sales%20reads?version=x")["awaiting"], "activate");
    auto body = decision(request);
    // The approver has to come from the person header. A name put into the body must not replace
    // it, so the answer still says boss.
    body["by"] = "somebody else";
    const auto path = "/admin/policies/sales%20reads/approve";
    EXPECT_EQ(as_boss("POST", path, body)["approved_by"], "boss@example.com");
    // The first approval consumed the request, so repeating the same body finds nothing left to
    // decide.
    EXPECT_EQ(as_boss("POST", path, body)["error"], "no request is waiting for this policy");

    // Each entry expects either exact rows or a part of a refusal, and an empty error selects the
    // rows.
    for (const auto& [sql, rows, error] : kCuriousQueries) {
        if (error.empty()) {
            EXPECT_EQ(read(sql), rows) << sql;
        } else {
            EXPECT_THAT(read(sql), HasSubstr(error)) << sql;
        }
    }
    {
        Store store(server.folder(), "default", kMasterKey);
        // An answer does not wait until a busy writer has recorded it.
        EXPECT_TRUE(eventually([&] {
            // Refused queries have to be recorded as well, since the count must equal the whole
            // list. The summary names the policy and version 1, which keeps Ana's reads from
            // before the approval out of the count.
            return store_reader(store)->count(
                       "SELECT count(*) FROM _tavro_audit WHERE actor='ana@example.com' "
                       "AND tool='sql_query' AND summary='policy sales reads@1'") == std::ssize(kCuriousQueries);
        }));
    }
    const std::string search = "/admin/activity?search=sql_query";
    EXPECT_NE(as_boss("GET", search)["audit"], Json::array());
    EXPECT_EQ(as_boss("GET", search + "&only=changes")["audit"], Json::array());

    // A column that comes later stays hidden, and a person is told.
    admin("PUT", "/admin/people/ana@example.com", {{"rights", {"read", "schema"}}});
    const Json column = {{"name", "bonus"}, {"type", "integer"}};
    const auto extended = ana.call("table_define", {{"name", "badges"}, {"columns", {column}}});
    EXPECT_TRUE(extended.is_object()) << extended;
    // Each badge still shows a single value, so the star leaves out the new column instead of
    // failing the query.
    EXPECT_EQ(read("SELECT * FROM badges"), "[[7],[8]]");
    EXPECT_THAT(json_text(as_boss("GET", "/admin/policies")["tasks"]), HasSubstr("'badges.bonus' appeared"));

    const auto retirement = gus("policy_retire", {{"name", "sales reads"}});
    EXPECT_EQ(retirement["active"], true) << "it binds until a person agrees";
    // The approve route also decides on retirements; the token of the waiting request determines
    // which of the two is meant.
    EXPECT_EQ(as_boss("POST", path, decision(retirement))["retired"], true);
    EXPECT_EQ(read("SELECT count(*) FROM salaries"), "[[3]]");
    EXPECT_EQ(as_boss("GET", "/admin/policies/sales%20reads")["error"],
              "policy 'sales reads' unknown. `policy_list` shows them.");
}

// Every tool that reads, and those that run SQL which an agent wrote.
TEST_F(PolicyRoad, NoToolTellsAMemberWhatTheirPolicyHides) {
    {
        Store store(server.folder(), "default", kMasterKey);
        with_writer(store, "boss@example.com", [](db::Connection& db) {
            // A trigger sees only writes made after it exists, so the triggers must come before
            // the updates whose old values table_history might tell.
            for (const auto* table : {"people", "orders", "badges", "salaries"}) create_history_triggers(db, table);
            // Besides changing rows, this plants stored results that were not computed under Ana's
            // policy: a metric value of 12021 and a check sample holding 5007. A tool that repeats
            // stored results unfiltered would tell them.
            db.batch(R"sql(
UPDATE people SET salary=salary+1, email='new.'||email; UPDATE badges SET code='new-'||code;
UPDATE salaries SET amount=amount+7; DELETE FROM orders WHERE id=11;
INSERT INTO _tavro_questions(name,base) VALUES('pay','SELECT sum(amount) AS value FROM salaries');
INSERT INTO _tavro_metric_points(metric,version,params,result,actor) VALUES('pay',1,'{}','{"value":12021}','boss');
INSERT INTO _tavro_checks(name,table_name,sql,severity) VALUES('paid','salaries','SELECT * FROM salaries','error');
INSERT INTO _tavro_check_results(check_name,ok,violations,sample) VALUES('paid',0,3,'[[1,5007]]');)sql");
        });
    }
    activate_sales();
    // With these rights Ana is not turned away merely for lacking write or schema, so the calls
    // get as far as the policy.
    admin("PUT", "/admin/people/ana@example.com", {{"rights", {"read", "write", "schema", "destructive"}}});

    // The order matters: q, c, v and w are defined before the calls that use them. Names qualified
    // with main are included because they must not lead around the policy.
    std::vector<std::pair<std::string, Json>> calls = {
        {"workspace_describe", Json::object()},
        {"workspace_health", Json::object()},
        {"question_list", Json::object()},
        {"question_run", {{"name", "pay"}}},
        {"question_record", {{"name", "pay"}}},
        {"question_history", {{"name", "pay"}}},
        {"check_run", Json::object()},
        {"question_define", {{"name", "q"}, {"sql", "SELECT max(salary) AS value FROM people"}}},
        {"question_define", {{"name", "q"}, {"sql", "SELECT max(amount) AS value FROM main.salaries"}}},
        {"question_run", {{"name", "q"}}},
        {"check_define", {{"name", "c"}, {"table", "people"}, {"sql", "SELECT * FROM main.people"}}},
        {"check_run", {{"names", {"c"}}}},
        {"view_define", {{"name", "v"}, {"sql", "SELECT * FROM main.people"}}},
        {"view_define", {{"name", "w"}, {"sql", "SELECT * FROM people"}, {"materialize", true}}},
        {"view_refresh", {{"name", "top_people"}}},
        {"sql_execute", {{"sql", "INSERT INTO badges(code) SELECT email FROM people"}}},
        {"sql_execute", {{"sql", "UPDATE badges SET code=(SELECT max(amount) FROM salaries) RETURNING code"}}},
    };
    // Eight names with five calls each add 40 to the 17 above, making 57.
    for (const auto* table :
         {"people", "orders", "badges", "salaries", "v", "w", "top_people", "_tavro_mv_top_people"}) {
        for (const auto* tool : {"table_describe", "table_profile", "table_history", "extension_anonymization_suggest"})
            calls.push_back({tool, {{"table", table}}});
        calls.push_back({"sql_query", {{"sql", "SELECT * FROM " + std::string(table)}}});
    }
    for (const auto& [tool, arguments] : calls) {
        auto told = json_text(ana.call(tool, arguments));
        // The number of a write is drawn, so it may hold any digits.
        RE2::GlobalReplace(&told, R"("write":\d+)", "");
        // Searches the whole answer, so a secret inside an error message counts too. A refused
        // call passes as long as its refusal quotes none of these.
        for (const auto* secret : {"Bo Chen", "bo@", "ada@", "x-7", "5001", "5007", "12021", "gift"})
            EXPECT_EQ(told.find(secret), told.npos) << tool << json_text(arguments) << " tells " << told;
    }
}

TEST_F(PolicyRoad, TeamsFollowTheirDirectory) {
    // A null body is sent as an empty one, which the GET below uses.
    const auto provision = [&](const std::string& method, const std::string& path, const Json& body) {
        return json_text(answer(server.send(method, "/provision/default/teams" + path, kProvisionToken,
                                            body.is_null() ? "" : json_text(body))));
    };
    provision("PUT", "/Sales", {{"source", "google"}, {"source_ref", "g1"}, {"members", {"bo@example.com"}}});
    EXPECT_EQ(provision("GET", "", nullptr), R"({"teams":[{"name":"Sales","source":"google","source_ref":"g1"},)"
                                             R"({"name":"Support","source":null,"source_ref":null}]})");
    // While the team is linked, neither an administrator nor a provisioning call without a source
    // may change it, and the member list stays as the directory set it.
    EXPECT_THAT(json_text(as_boss("PUT", "/admin/teams/Sales")), HasSubstr("linked to Google group g1"));
    EXPECT_THAT(provision("PUT", "/Sales", Json::object()), HasSubstr("linked to Google group g1"));
    EXPECT_EQ(as_boss("GET", "/admin/teams")["teams"][0]["members"], Json::array({"bo@example.com"}));
    // An explicit null source ends the link, after which the boss can delete the team.
    provision("PUT", "/Sales", {{"source", nullptr}});
    EXPECT_EQ(as_boss("DELETE", "/admin/teams/Sales")["removed"], 1);
}

}  // namespace
}  // namespace tavro::test
