// Callers who try to make the server run their SQL, or keep its result, with more sight than they have.

#include <gmock/gmock.h>

#include "defs/views.h"
#include "store/schema.h"
#include "support/curious_ana.h"

namespace tavro {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using Texts = std::vector<std::string>;

using BorrowedSight = test::CuriousAna;

TEST_F(BorrowedSight, AMemberCannotRefreshAPersistedView) {
    boss("view_define", R"({"name":"plain","sql":"SELECT id FROM people"})");
    boss("view_define", R"({"name":"kept","sql":"SELECT * FROM plain","materialize":true})");
    show_north();
    EXPECT_THAT(ana("view_define", R"({"name":"plain","sql":"SELECT max(id) AS id FROM people"})"), StartsWith("{"));

    EXPECT_EQ(ana("view_refresh", R"({"name":"kept"})"),
              "refresh refused: a persisted view is computed from all rows, and an access policy applies to you");
}

TEST_F(BorrowedSight, AViewThatChangesWhileItsCopyWaitsForTheWriterIsJudgedAgain) {
    // The hook runs when a write begins, which is after the caller's SQL has been tried on a reader.
    std::function<void(db::Connection&)> before_write;
    test::Space space({.install_functions = [&](Store&, db::Connection& db) {
        if (before_write && !sqlite3_db_readonly(db.handle(), "main")) std::exchange(before_write, nullptr)(db);
    }});
    with_writer(space.store, "boss", [](db::Connection& db) {
        db.batch(
            "CREATE TABLE people(id, pay); INSERT INTO people VALUES(1, 'omicron');"
            "CREATE VIEW inner_view AS SELECT '$' AS pay");
    });
    before_write = [](db::Connection& db) {
        db.batch("DROP VIEW inner_view; CREATE VIEW inner_view AS SELECT 1 AS x");
    };
    const ViewRequest view = {.name = "kept",
                              .sql = "SELECT json_extract('{}', (SELECT pay FROM inner_view)) AS a FROM people",
                              .persisted = true};
    EXPECT_EQ(test::error_of([&] {
                  view_define({space, test::person({"read", "write", "schema"}, {"people.pay"})}, view);
              }),
              "persisted view refused: a view in this statement reads what is not in your rights");
}

TEST_F(BorrowedSight, TheResultOfACheckOnAHiddenColumnStaysHidden) {
    hide({"people.pay"});
    // In the check, `pay` means the view's column for as long as it has one, and the hidden column of `people` after.
    const auto harmless = R"({"name":"inner_view","sql":"SELECT 'x' AS pay"})";
    ana("view_define", harmless);
    ana("check_define",
        R"({"name":"guess","sql":"SELECT 1 FROM people WHERE (SELECT pay FROM inner_view) LIKE 'o%'"})");
    ana("check_define", R"({"name":"honest","sql":"SELECT id FROM people"})");
    ana("view_define", R"({"name":"inner_view","sql":"SELECT 'x' AS other"})");
    boss("check_run", "{}");
    ana("view_define", harmless);
    EXPECT_THAT(told_to("boss@example.com", "workspace_health", "{}"),
                HasSubstr(R"("checks_failing":["guess","honest"])"));
    EXPECT_THAT(ana("workspace_health", "{}"), HasSubstr(R"("checks_failing":["honest"])"));
}

TEST_F(BorrowedSight, TheErrorOfANewViewNamesNoHiddenColumn) {
    policy("p", "client", "unknown", R"({"tables":{"people":{"columns":{"pay":"hide"}}}})");
    EXPECT_THAT(ana("view_define", R"({"name":"mine","sql":"SELECT pay FROM people, (SELECT 1 AS pay) "})"),
                testing::AllOf(StartsWith("view refused: "), Not(HasSubstr("pay"))));
}

TEST_F(BorrowedSight, FreshnessNamesNoHiddenTableThatAQuestionOnlyMentions) {
    show_north();
    ana("question_define",
        R"({"name":"q","sql":"SELECT count(*) AS value FROM people WHERE tavro_person_email() <> 'vault'"})");
    EXPECT_THAT(ana("question_run", R"({"name":"q"})"),
                testing::AllOf(HasSubstr(R"("sources":{"people":)"), Not(HasSubstr("vault"))));
}

TEST_F(BorrowedSight, AClientReadsNoPointThatThePersonRecordedThroughAnother) {
    policy("p", "client", "chat", R"({"tables":{"people":{"columns":{"pay":{"mask":"initial"}}}}})");
    ana("question_define", R"({"name":"q","base":"SELECT * FROM people","measures":{"top":"max(pay) "}})");
    ana("question_record", R"({"name":"q"})");
    client = "chat";
    ana("question_record", R"({"name":"q"})");
    client = "unknown";
    EXPECT_THAT(ana("question_history", R"({"name":"q"})"), HasSubstr("omicron"));
    client = "chat";
    EXPECT_THAT(ana("question_history", R"({"name":"q"})"),
                testing::AllOf(HasSubstr(R"("top":")"), Not(HasSubstr("omicron"))));
}

TEST_F(BorrowedSight, AMemberChangesNoTableThatTheirPolicyReads) {
    boss("table_define", R"({"name":"north_keys","primary_key":["id"],"columns":[{"name":"id"},{"name":"team"}]})");
    boss("table_define", R"({"name":"team","primary_key":["id"],"columns":[{"name":"id"}]})");
    const std::string refusal =
        "refused: 'north_keys' decides what your access policy shows you: somebody else writes it";
    const auto connector = R"({"name":"mine","spec":{"base_url":"https://203.0.113.7","streams":[{"name":"keys",
        "target_table":"north_keys","key_columns":["id"],"mapping":{"id":"id"},"code":"function run(ctx) {}"}]}})";
    for (const auto& [scope, rule] : std::vector<std::pair<std::string, std::string>>{
             {"SELECT id FROM main.north_keys WHERE team=$team", R"("scope":"s","bind":"id")"},
             {"SELECT $team", R"("scope":"s","bind":{"via":{"table":"north_keys","match":["id","id"],"key":"team"}})"},
             {"SELECT 1", R"("rows":"id NOT IN (SELECT id FROM (SELECT 1 AS one), main.[$team_keys]) ")"},
         }) {
        policy("p", "team", "North",
               R"({"scopes":{"s":{"key":"id","from":")" + scope + R"("}},"tables":{"team":{"columns":{"id":"allow"}},
                   "north_keys":{"columns":{"id":"allow","team":"allow"}},
                   "people":{"columns":{"id":"allow"},)" +
                   rule + "}}}");
        EXPECT_EQ(ana("table_upsert", R"({"table":"north_keys","key_columns":["id"],"rows":[{"id":"2"}]})"), refusal)
            << rule;
        EXPECT_EQ(ana("sql_execute", R"({"sql":"DELETE FROM north_keys"})"), refusal);
        EXPECT_EQ(ana("table_define", R"({"name":"north_keys","columns":[{"name":"pay"}]})"), refusal);
        EXPECT_EQ(ana("table_drop", R"({"table":"north_keys"})"), refusal);
        EXPECT_EQ(ana("import_recipe_save", R"({"name":"mine","table":"north_keys"})"), refusal);
        EXPECT_EQ(ana("connector_define", connector), refusal);
        EXPECT_THAT(ana("table_upsert", R"({"table":"team","key_columns":["id"],"rows":[{"id":"2"}]})"),
                    HasSubstr("rows_written"))
            << "a column of that name is not the table";
    }
    boss("table_drop", R"({"table":"north_keys"})");
    EXPECT_EQ(ana("table_define", R"({"name":"north_keys","columns":[{"name":"key"}]})"), refusal);
    EXPECT_EQ(ana("view_define", R"({"name":"north_keys","sql":"SELECT 0 AS id"})"), refusal);
    EXPECT_EQ(ana("connector_define", connector), refusal);
}

TEST_F(BorrowedSight, CopiesOfTheCatalogueAndOfHiddenCopiesAreHidden) {
    boss("view_define", R"({"name":"changes","sql":"SELECT new FROM _tavro_history"})");
    boss("view_define", R"({"name":"schema_text","sql":"SELECT sql FROM sqlite_schema"})");
    for (const char* view : {R"({"name":"direct","sql":"SELECT * FROM _tavro_history","materialize":true})",
                             R"({"name":"indirect","sql":"SELECT * FROM changes","materialize":true})",
                             R"({"name":"second","sql":"SELECT * FROM indirect","materialize":true})",
                             R"({"name":"layout","sql":"SELECT * FROM schema_text","materialize":true})",
                             R"({"name":"secret","sql":"SELECT 'omicron' AS a","materialize":true})",
                             R"({"name":"stored","sql":"SELECT * FROM _tavro_mv_secret","materialize":true})",
                             R"({"name":"harmless","sql":"SELECT id FROM people","materialize":true})"})
        boss("view_define", view);
    boss("view_drop", R"({"name":"indirect"})");
    hide({"vault", "secret"});
    for (const std::string view : {"direct", "second", "_tavro_mv_second", "layout", "stored"})
        EXPECT_THAT(ana("sql_query", (R"({"sql":"SELECT * FROM )" + view + "\"}").c_str()), StartsWith("refused: "))
            << view;
    EXPECT_THAT(ana("sql_query", R"({"sql":"SELECT * FROM harmless"})"), HasSubstr("[[1],[2]]"));
}

TEST_F(BorrowedSight, WhatAnEarlierBuildCopiedOrImportedIsHiddenToo) {
    boss("view_define", R"({"name":"changes","sql":"SELECT new FROM _tavro_history"})");
    for (const char* view : {R"({"name":"direct","sql":"SELECT * FROM _tavro_history","materialize":true})",
                             R"({"name":"indirect","sql":"SELECT * FROM changes","materialize":true})",
                             R"({"name":"second","sql":"SELECT * FROM direct","materialize":true})",
                             R"({"name":"third","sql":"SELECT * FROM _tavro_mv_direct","materialize":true})",
                             R"({"name":"harmless","sql":"SELECT id FROM people","materialize":true})"})
        boss("view_define", view);
    boss("file_put", R"({"name":"pay.csv","text":"id;pay\n1;omicron\n"})");
    boss("import_run", R"({"file":"pay.csv","table":"vault","key_columns":["id"]})");
    boss("import_run", R"({"file":"pay.csv","table":"vault","key_columns":["id"],"dry_run":false})");
    with_writer(store, "system", [](db::Connection& db) {
        db.batch(
            "DELETE FROM _tavro_deps WHERE depends_on='_tavro_history' OR object='third';"
            "ALTER TABLE _tavro_imports DROP COLUMN table_name");
    });
    update_schema(WriterLock(store, "system").db());
    hide({"vault"});
    for (const std::string view : {"direct", "indirect", "second", "third"})
        EXPECT_THAT(ana("sql_query", (R"({"sql":"SELECT * FROM )" + view + "\"}").c_str()), StartsWith("refused: "))
            << view;
    EXPECT_THAT(ana("sql_query", R"({"sql":"SELECT * FROM harmless"})"), HasSubstr("[[1],[2]]"));
    EXPECT_THAT(ana("file_profile", R"({"file":"pay.csv"})"), StartsWith("file 'pay.csv' was imported into"));
}

TEST_F(BorrowedSight, AFileThatWentIntoAHiddenTableIsNotShown) {
    boss("file_put", R"({"name":"pay.csv","text":"id;pay\n1;omicron\n"})");
    boss("file_put", R"({"name":"same.csv","text":"id;pay\n1;omicron\n"})");
    boss("import_run", R"({"file":"pay.csv","table":"vault","key_columns":["id"]})");
    boss("import_run", R"({"file":"pay.csv","table":"vault","key_columns":["id"],"dry_run":false})");
    for (const std::string entry : {"vault.pay", "Vault"}) {
        hide({entry});
        EXPECT_THAT(ana("file_profile", R"({"file":"same.csv"})"), StartsWith("file 'same.csv' was imported into"));
        EXPECT_THAT(ana("import_run", R"({"file":"pay.csv","table":"people","key_columns":["id"]})"),
                    StartsWith("file 'pay.csv' was imported into"));
    }
    EXPECT_THAT(ana("import_list", "{}"), HasSubstr(R"("imports":[])"));
    hide({"people.pay"});
    EXPECT_THAT(ana("file_profile", R"({"file":"pay.csv"})"), HasSubstr("omicron"));
}

}  // namespace
}  // namespace tavro
