/*
 * Checks what a person can read once the policies of their teams and client have been turned into
 * views on a reader connection. A helper installs those views when it is built, then runs SQL on
 * that same connection and returns rows as JSON or the failure as text. The tests store policies
 * first and build the helper afterwards, because the policy is taken in at construction and a view
 * built earlier is not rebuilt by the helper. Expected values cover rows, masks, column
 * descriptions and the wording of refusals.
 */
#include "policy/views.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/text.h"
#include "db/sql.h"
#include "policy/caller.h"
#include "support/curious_queries.h"
#include "support/policy_space.h"

namespace tavro {
namespace {

using testing::HasSubstr;

// Reads as one caller, as the guarded read does.
class CallerView {
  public:
    // Only a db::Error raised inside read() becomes text. An error thrown while the views are
    // installed here leaves the constructor, so a caller that expects one has to catch it.
    CallerView(Store& store, const Person& person, PolicySql sql = PolicySql::served) : reader_(store_reader(store)) {
        reader_.spent();
        installed_ = install_policy_views(store, *reader_, person, Caller(store, person).policy(), sql);
    }

    // The rows as JSON, or the error with its reasons.
    std::string read(std::string_view sql) {
        // The refusal list outlives a single statement, so it is emptied first. Otherwise the
        // reasons of an earlier failed read would be joined to the next error.
        installed_.refusals->clear();
        try {
            auto statement = reader_->prepare(sql);
            // SQLite reports 1 for EXPLAIN and 2 for EXPLAIN QUERY PLAN, so both end here, after
            // preparing but before a step could return a line of the plan.
            if (sqlite3_stmt_isexplain(statement.handle())) return "EXPLAIN is not available under an access policy";
            Json rows = Json::array();
            while (statement.step()) {
                Json row = Json::array();
                // Values go in by position without column names, so expected rows are nested
                // arrays, and a query without rows gives "[]".
                for (int i = 0; i < statement.columns(); ++i) row.push_back(statement.json(i));
                rows.push_back(std::move(row));
            }
            return json_text(rows);
        } catch (const db::Error& error) {
            std::vector<std::string> reasons;
            for (const auto& refusal : *installed_.refusals) reasons.push_back(refusal.text);
            // The reasons are joined before scrub runs, so it covers them as well as SQLite's own
            // message.
            return installed_.scrub(error.message() + ": " + join(reasons, "; "));
        }
    }

    // A reference into this object: on a temporary CallerView it may be used only within the same
    // full expression.
    const VisibleTables& visible() const { return installed_.visible; }
    // What a member reads of a table while the policy is tried.
    std::string try_table(std::string_view table) {
        // The installed name of the tried table differs from the one in the policy, so it is
        // looked up through tried() and then quoted as an identifier.
        return read("SELECT * FROM " + sql::ident(installed_.tried(table)));
    }
    const std::string& prefix() const { return installed_.prefix; }

  private:
    Reader reader_;
    InstalledViews installed_;
};

// Two people with the same right, where only ana_in_chat comes through the client "chat". A client
// policy can thus be tested on one while team policies are tested on either.
struct PolicyViewsTest : testing::Test {
    test::PolicySpace space;
    Person ana = test::person({"read"});
    Person ana_in_chat = test::person({"read"});

    PolicyViewsTest() {
        ana_in_chat.client = "chat";
        space.join_team("Sales", "ana@example.com");
    }

    // "name email:mask(initial) ..": every visible column with its mask.
    static std::string columns(const VisibleTables& tables, const std::string& table) {
        // A table that is not visible gives the word "invisible", which keeps it apart from a
        // visible table whose column list is empty.
        const auto* visible = find_table(tables, table);
        if (!visible) return "invisible";
        std::vector<std::string> shown;
        for (const auto& column : visible->columns)
            shown.push_back(column.name + (column.mask ? ":" + *column.mask : ""));
        return join(shown, " ");
    }
};

TEST_F(PolicyViewsTest, ACuriousMemberSeesWhatThePolicyGrantsAndNothingElse) {
    space.policy("sales", "team", "sales", test::kSalesPolicy);
    for (const auto& query : test::kCuriousQueries) {
        // A fresh install for each query keeps one query's effects on the connection away from the
        // next.
        CallerView view(space, ana);
        const auto answer = view.read(query.sql);
        if (query.error.empty()) {
            EXPECT_EQ(answer, query.rows) << query.sql;
        } else {
            // Rows begin with '[', so this proves that the query failed. For kInView the pattern
            // below becomes empty, which matches any text, and this line is then the real check.
            EXPECT_FALSE(answer.starts_with('[')) << query.sql << answer;
            // What a view reads is left out where errors become sentences.
            EXPECT_THAT(answer, HasSubstr(query.error == test::kInView ? "" : query.error)) << query.sql;
        }
        // Applies to rows and errors alike, so an internal name may not slip out through a message
        // either.
        EXPECT_EQ(answer.find("_tp"), std::string::npos) << answer;
    }
    // Two installs for the same person and policy differ in their prefix, so it cannot be worked
    // out from the policy.
    EXPECT_NE(CallerView(space, ana).prefix(), CallerView(space, ana).prefix());
}

TEST_F(PolicyViewsTest, TeamsAddUpRowByRow) {
    // Ana is now in two teams, and each row gets what the teams that admit it grant. Row 1 passes
    // both rules and takes the better of each: the full name, the email and the bucket of 2000,
    // hence 4000. Row 2 passes only id<3, so the name is "B." and the bucket of 10000 gives 0. Row
    // 3 passes only the north rule, so its email is null and its salary 2000.
    space.join_team("Support", "ana@example.com");
    space.policy("sales", "team", "Sales", R"({"tables": {"people": {"rows": "region='north'",
        "columns": {"id": "allow", "name": "allow", "salary": {"mask": "bucket", "args": [2000]}}}}})");
    space.policy("support", "team", "Support", R"({"tables": {"people": {"rows": "id<3",
        "columns": {"id": "allow", "name": {"mask": "initial"}, "email": "allow", "salary": {"mask": "bucket", "args": [10000]}}}}})");
    CallerView view(space, ana);
    EXPECT_EQ(view.read("SELECT * FROM people"), R"([[1,"Ada Byron","ada@example.com",4000],)"
                                                 R"([2,"B.","bo@example.com",0],[3,"Cleo Diaz",null,2000]])");
    // The salary is just "masked" because the buckets of 2000 and 10000 apply to different rows,
    // so no single mask describes the column. The region is absent since neither team grants it.
    EXPECT_EQ(columns(view.visible(), "people"), "id name email salary:masked");
    // No column shows its stored value in every row.
    for (const auto& column : view.visible().at("people").columns) EXPECT_FALSE(column.plain);
    EXPECT_FALSE(view.visible().at("people").every_row);
}

TEST_F(PolicyViewsTest, AClientPolicyTakesAwayFromWhatTheTeamGrants) {
    space.policy(
        "sales", "team", "Sales",
        R"({"tables": {"people": {"columns": {"id": "allow", "name": "allow", "salary": {"mask": "bucket", "args": [10]}}},
                                "orders": {"columns": {"id": "allow"}}, "badges": {"columns": {"id": "allow"}}}})");
    // The client policy narrows in three ways: a second mask on people, a table hidden outright,
    // and orders with no listed column while unlisted ones are hidden.
    space.policy("chat", "client", "chat", R"({"unlisted_tables": "hide", "tables": {
        "people": {"columns": {"name": {"mask": "initial"}, "salary": {"mask": "initial"}}}, "badges": "hide",
        "orders": {"columns": {}, "unlisted_columns": "hide"}}})");
    CallerView view(space, ana_in_chat);
    // Both masks apply, the team's first: the salary becomes a multiple of 10, then only its first
    // character is kept. The result is therefore the text "5." and not a number.
    EXPECT_EQ(view.read("SELECT * FROM people WHERE id=1"), R"([[1,"A.","5."]])");
    EXPECT_EQ(columns(view.visible(), "people"), "id name:mask(initial) salary:mask(bucket(10)) then mask(initial)");
    // The lookup ignores case. The id stays plain because the client policy does not mention it
    // and, for people, does not hide unlisted columns.
    EXPECT_TRUE(view.visible().at("people").find("ID")->plain);
    EXPECT_FALSE(view.visible().at("people").find("name")->plain);
    EXPECT_TRUE(view.visible().at("people").every_row);
    // Only people is left. Hiding badges removes it directly, while orders disappears because its
    // one granted column, id, is unlisted in the client policy.
    EXPECT_EQ(view.visible().size(), 1u);
}

TEST_F(PolicyViewsTest, HiddenEntriesHoldUnderAPolicy) {
    // With no tables listed and no rule for unlisted ones, this policy takes nothing away, so what
    // is missing below comes from the person's hidden entries.
    space.policy("chat", "client", "chat", R"({"tables": {}})");
    // An entry with a dot hides one column of a table, and a bare name hides a whole table or
    // view.
    ana_in_chat.hidden = {"people.email", "salaries", "late_orders"};
    CallerView view(space, ana_in_chat);
    EXPECT_EQ(columns(view.visible(), "people"), "id name region salary");
    EXPECT_EQ(columns(view.visible(), "salaries"), "invisible");
    // The hidden name gets the answer of a table that does not exist, so the error does not
    // confirm that it is there.
    EXPECT_THAT(view.read("SELECT * FROM late_orders"), HasSubstr(test::kNoTable));
    space.policy("chat", "client", "chat", R"({"tables": {}})");
    ana_in_chat.hidden = {};
    EXPECT_EQ(CallerView(space, ana_in_chat).read("SELECT * FROM late_orders"), "[[12,399],[13,40]]");
}

TEST_F(PolicyViewsTest, EveryDoubtHides) {
    // Two of the three entries are faulty: orders grants a column it does not have, and the row
    // rule of badges is more than one expression. Each fault costs its own table, so people
    // remains.
    space.policy("sales", "team", "Sales", R"({"tables": {"people": {"columns": {"id": "allow"}},
        "orders": {"columns": {"gone": "allow"}}, "badges": {"rows": "1; DROP", "columns": {"id": "allow"}}}})");
    EXPECT_EQ(CallerView(space, ana).visible().size(), 1u);
    // An unreadable team policy still binds its members.
    space.policy("sales", "team", "Sales", "nonsense");
    EXPECT_TRUE(CallerView(space, ana).visible().empty());

    // With another email ana_in_chat is no longer matched to the Sales team, so only the client
    // policy counts. Hiding an unknown column hides all of people, as the rule may have meant a
    // column that is now exposed, while orders keeps every column.
    space.policy("chat", "client", "chat", R"({"tables": {"people": {"columns": {"gone": "hide"}}}})");
    ana_in_chat.email = "bo@example.com";
    EXPECT_EQ(columns(CallerView(space, ana_in_chat).visible(), "people"), "invisible");
    EXPECT_EQ(columns(CallerView(space, ana_in_chat).visible(), "orders"), "id person_id total note");
    space.policy("chat", "client", "chat", "nonsense");
    EXPECT_TRUE(CallerView(space, ana_in_chat).visible().empty());
}

// What a policy's own SQL may do while it is compiled.
TEST_F(PolicyViewsTest, ARowRuleKeepsToBaseTablesAndKnownFunctions) {
    // The view is also entered in the catalogue, so the refusals below show that being listed
    // there is not enough: a row rule may not read through a view.
    space.execute(
        "CREATE VIEW open_door AS SELECT 1 AS x; INSERT INTO _tavro_tables(name,kind) VALUES('open_door','view')");
    // Each pair holds a row rule and a part of the expected answer. SQLite looks up a bare name in
    // temp before main, so "orders" means the governed view and "main.orders" the stored table.
    // Forms such as count(*) and EXISTS (SELECT 1 ..) name a table without reading a column, so
    // they are tried beside ordinary column reads. In the counting cases k is 1, so id < k + 1
    // leaves only row 1.
    const std::vector<std::pair<std::string, std::string_view>> cases = {
        {"id IN (SELECT person_id FROM main.salaries WHERE amount > 3500)", "[[1],[2]]"},
        {"EXISTS (SELECT 1 FROM main.owners)", "[[1],[2],[3]]"},
        {"EXISTS (SELECT 1 FROM main.badges WHERE id=7)", "[[1],[2],[3]]"},
        {"id < (SELECT k FROM (SELECT count(region) AS k FROM main.owners)) + 1", "[[1]]"},
        {"upper(name) LIKE 'BO%'", "[[2]]"},
        {"id IN (SELECT person_id FROM orders)", "reads the governed view 'orders': write main.orders"},
        {"id IN (SELECT id FROM people)", "reads the governed view 'people': write main.people"},
        {"NOT EXISTS (SELECT 1 FROM badges)", "reads the governed view 'badges': write main.badges"},
        {"EXISTS (SELECT 1 FROM people)", "reads the governed view 'people': write main.people"},
        {"(SELECT count(*) FROM main.badges, orders) > 0", "reads the governed view 'orders': write main.orders"},
        {"id IN (WITH x AS (SELECT 1 FROM badges) SELECT 1 FROM x)", "write main.badges"},
        {"id IN (SELECT 1 FROM main.owners LEFT JOIN badges)", "write main.badges"},
        {"id = 1 OR EXISTS (SELECT 1 FROM temp.badges)", "write main.badges"},
        {"EXISTS (SELECT 1 FROM late_orders)", "the workspace's own tables, not 'late_orders'"},
        {"EXISTS (SELECT 1 FROM main.late_orders)", "the workspace's own tables, not 'late_orders'"},
        {"EXISTS (SELECT 1 FROM open_door)", "the workspace's own tables, not 'open_door'"},
        {"EXISTS (SELECT 1 FROM main.open_door)", "the workspace's own tables, not 'open_door'"},
        {"(SELECT count(*) FROM main.open_door) > 0", "the workspace's own tables, not 'open_door'"},
        {"id IN (SELECT x FROM main.open_door)", "the workspace's own tables, not 'open_door'"},
        {"id IN main.open_door", "the workspace's own tables, not 'open_door'"},
        {"id IN (SELECT count(*) FROM main._tavro_connector_secrets)", "not '_tavro_connector_secrets'"},
        {"EXISTS (SELECT 1 FROM main._tavro_connector_secrets WHERE vals LIKE 'a%')", "not '_tavro_connector_secrets'"},
        {"id IN (SELECT rootpage FROM main.sqlite_master)", "the schema is not readable"},
        {"id IN (WITH x AS (SELECT person_id FROM main.salaries) SELECT person_id FROM x)", "[[1],[2],[3]]"},
        {"id IN (WITH x AS (SELECT vals FROM main._tavro_connector_secrets) SELECT vals FROM x)",
         "not '_tavro_connector_secrets'"},
        {"id < (SELECT k FROM (SELECT count(*) AS k FROM main.owners)) + 1", "[[1]]"},
        {"id < (SELECT k FROM (SELECT count(*) AS k FROM main._tavro_connector_secrets))",
         "not '_tavro_connector_secrets'"},
        {"id < (WITH x AS (SELECT count(*) AS k FROM main._tavro_people) SELECT k FROM x)", "not '_tavro_people'"},
        {"random() > 0", "the function 'random' is not in the closed set of a policy"},
        {"id IN (WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n LIMIT 9) SELECT i FROM n)",
         "recursive queries are not allowed in a policy"},
    };
    for (const auto& [rows, answer] : cases) {
        // Building the policy as JSON escapes quotes inside a rule. Orders is granted too, so the
        // rules that name it meet a table the member may read and are still refused.
        const Json spec = {{"tables",
                            {{"people", {{"rows", rows}, {"columns", {{"id", "allow"}}}}},
                             {"orders", {{"columns", {{"id", "allow"}, {"person_id", "allow"}}}}}}}};
        space.policy("sales", "team", "Sales", json_text(spec));
        std::string result;
        // A bad rule may show up while the views are installed or when the table is read. Both
        // ways end in result, so a case need not say which.
        try {
            result = CallerView(space, ana, PolicySql::tried).try_table("people");
        } catch (const Error& error) {
            result = error.what();
        }
        // A substring is enough for rows too, as the closing brackets count: "[[1],[2]]" does not
        // occur in "[[1],[2],[3]]".
        EXPECT_THAT(result, HasSubstr(answer)) << rows;
    }
}

// The key's index holds the addresses in the order of the alphabet.
TEST_F(PolicyViewsTest, TheOrderOfRowsTellsNothingOfAMaskedKey) {
    // The rows are inserted as zoe, amy, kim, so the order of insertion differs from the
    // alphabetical order of the key.
    space.execute(R"(
        CREATE TABLE guests(email TEXT PRIMARY KEY, town TEXT, note TEXT);
        INSERT INTO guests VALUES('zoe@example.com','Bern','a'),('amy@example.com','Rome','b'),('kim@example.com','Oslo','c');
        INSERT INTO _tavro_tables(name,kind) VALUES('guests','table');
    )");
    space.policy("sales", "team", "sales",
                 R"({"tables": {"guests": {"columns": {"email": {"mask": "initial"}, "town": "allow"}}}})");
    CallerView view(space, ana);
    // A scan of the key's index would give A, K, Z and so reveal how the masked addresses sort.
    // The order of insertion shows that the index was not followed.
    EXPECT_EQ(view.read("SELECT email FROM guests"), R"([["Z."],["A."],["K."]])");
    EXPECT_EQ(view.read("SELECT count(*) FROM guests"), "[[3]]");
}

TEST_F(PolicyViewsTest, MasksAnswerPoliciesOnly) {
    ScriptMasks scripts;
    scripts.packs = {{"anonymization.pseudonym", 0, true}, {"anonymization.domain", 0, false}};
    // Both functions return "label" for any argument. Their names come from the pack names, with
    // the dot written as two underscores.
    scripts.install = [](Store&, db::Connection& db) {
        for (const auto* name : {"tavro_mask_x_anonymization__pseudonym", "tavro_mask_x_anonymization__domain"})
            db.define(name, 1, db::Purity::deterministic,
                      [](db::Call& call) { call.result(std::string_view("label")); });
    };
    // The masks are passed in when the space is built, so this test needs a second space, and the
    // membership made in the fixture has to be repeated in it.
    test::PolicySpace with_scripts({.install_functions = {}, .script_masks = std::make_shared<ScriptMasks>(scripts)});
    with_scripts.join_team("Sales", "ana@example.com");
    with_scripts.policy("sales", "team", "Sales",
                        R"({"tables": {"people": {"columns": {"name": {"mask": "anonymization.pseudonym"}}}}})");
    CallerView view(with_scripts, ana);
    // DISTINCT leaves one row because each name was replaced by the same label.
    EXPECT_EQ(view.read("SELECT DISTINCT name FROM people"), R"([["label"]])");
    // The mask works inside a view but not when a query calls it. The capital T matters since
    // SQLite ignores case in function names, so a refusal that compared exact spelling would miss
    // it.
    for (const auto* mask : {"Tavro_mask_x_anonymization__pseudonym", "tavro_mask_x_anonymization__domain"})
        EXPECT_THAT(view.read(std::string("SELECT ") + mask + "('Ada')"),
                    HasSubstr("this function is not available in a query"));
}

}  // namespace
}  // namespace tavro
