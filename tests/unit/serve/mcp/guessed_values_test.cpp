// Callers who try out values until an answer tells them which one is stored.

#include <fmt/format.h>

#include "support/curious_ana.h"
#include "transforms/packs.h"
#include "transforms/transforms.h"

namespace tavro {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// The tests put a guess that may be right next to one that is wrong and demand the same kind of
// answer to both, because a difference would tell Ana which value is stored.
struct GuessedValues : test::CuriousAna {
    // The columns are those of `people`; Ana sees the rows of the north.
    void show(const std::string& columns) {
        // `columns` is the inside of a JSON object without its braces. The policy is called 'p'
        // each time, so a later call in a test sets new terms under the same name.
        policy("p", "team", "North", R"({"tables":{"people":{"rows":"team='north'","columns":{)" + columns + "}}}}");
    }
    std::string upsert(const std::string& key, const std::string& row) {
        return ana("table_upsert", R"({"table":"people","key_columns":)" + key + R"(,"rows":[)" + row + "]}");
    }
    // A mask whose code holds a salt.
    void enable_salted() {
        // A governor defines the mask and requests it, an administrator switches it on. The code
        // turns 'omicron', which has seven letters, into 'salt7'.
        const Caller governor(store, test::full_person());
        extension_transform_define(governor, {"salted", "", "", "function transform(v) { return 'salt' + v.length; }"});
        extension_transform_request_enable(governor, "salted", {.samples = {"a"}});
        transform_set(Caller::administrator(store), "salted", true);
    }
};

TEST_F(GuessedValues, FindNoRowByColumnsThatAreNoKey) {
    show(R"("id":"allow","team":"allow","pay":{"mask":"initial"})");
    const std::string refusal =
        "something of 'people' is kept from you: a row is found by a whole key that you see unmasked, and by nothing "
        "else. Such keys: id";
    // Two rows and three keys make six calls with one and the same refusal. Even id plus team is
    // turned down, though both are shown unmasked: the team would be compared with the stored one,
    // and finding the row or not would confirm it.
    for (const char* row : {R"({"id":2,"team":"south","pay":"omicron"})", R"({"id":2,"team":"west","pay":"guess"})"})
        for (const char* key : {R"(["id","pay"])", R"(["id","team"])", R"(["team"])"})
            EXPECT_EQ(upsert(key, row), refusal) << key << row;
    EXPECT_THAT(upsert(R"(["id"])", R"({"id":1,"pay":"new"})"), HasSubstr(R"("rows_written":1)"));

    // With id itself masked, no whole key is left that Ana sees unmasked, so the key that worked
    // above is refused as well.
    show(R"("id":{"mask":"bucket","args":[10]},"team":"allow")");
    EXPECT_THAT(upsert(R"(["id"])", R"({"id":1})"), testing::EndsWith("Such keys: none"));
}

TEST_F(GuessedValues, AreNotConfirmedByTheRefusalOfAMaskedForm) {
    // Row 3 really stores 'O.', which the mask also makes of longer values. Accepting the write
    // for one row and refusing it for the other would tell the two apart.
    boss("sql_execute", R"({"sql":"INSERT INTO people(id,team,pay) VALUES(3,'north','O.') "})");
    show(R"("id":"allow","team":"allow","pay":{"mask":"initial"})");
    for (const char* row : {R"({"id":1,"pay":"O."})", R"({"id":3,"pay":"O."})"})
        EXPECT_THAT(upsert(R"(["id"])", row), StartsWith("row 0: column 'pay' holds what you were shown")) << row;
}

TEST_F(GuessedValues, AreNotConfirmedByWhatAWriteLeaves) {
    // An old time on every row makes a touched one recognisable. The count of 2 below shows that
    // both writes moved the time, whether or not the value was a new one.
    execute("UPDATE people SET _updated_at='2020-01-01'");
    policy("p", "client", "unknown", R"({"tables":{"people":{"columns":{"pay":{"mask":"initial"}}}}})");
    for (const char* row : {R"({"id":1,"pay":"omicron"})", R"({"id":2,"pay":"onyx"})"})
        EXPECT_THAT(upsert(R"(["id"])", row), HasSubstr(R"("rows_written":1)")) << row;
    EXPECT_THAT(ana("sql_query", R"({"sql":"SELECT count(*) FROM people WHERE _updated_at>'2021'"})"),
                HasSubstr(R"("rows":[[2]])"));
    // 'omicron' and 'onyx' are both shown as 'O.', so an update entry would reveal only that the
    // stored value had been another one.
    EXPECT_THAT(ana("table_history", R"({"table":"people"})"), Not(HasSubstr(R"("op":"update")")));
    ana("question_define", R"({"name":"q","sql":"SELECT count(*) AS value FROM people"})");
    // Otherwise all times would be those of the test run. Now the inserts lie in 2020 and the
    // updates in the present, so a `data_as_of` in 2020 proves that the updates did not move it.
    execute(
        "UPDATE _tavro_history SET at='2020-01-01 00:00:00' WHERE op='insert';"
        "UPDATE _tavro_tables SET created_at='2019-01-01 00:00:00'");
    EXPECT_THAT(ana("question_run", R"({"name":"q"})"), HasSubstr(R"("data_as_of":"2020-01-01 00:00:00")"));
    ana("table_upsert", R"({"table":"people","key_columns":["id"],"rows":[{"id":2,"pay":"zeta"}]})");
    EXPECT_THAT(ana("table_history", R"({"table":"people"})"), HasSubstr(R"("old":"O.","new":"Z.")"));
}

TEST_F(GuessedValues, AreNotConfirmedByAKeyThatIsTaken) {
    // Kind 'a' on row 1 would clash with row 2, as both have the code 'omicron'; on row 3 it gives
    // ('a','other'), which is free. An error for one and not for the other would reveal equal
    // codes. The index on note depends on code through its WHERE.
    execute(
        "CREATE TABLE flat(n INTEGER PRIMARY KEY, kind TEXT, code TEXT, note TEXT, UNIQUE(kind, code));"
        "CREATE UNIQUE INDEX flat_note ON flat(lower(note)) WHERE code<>'';"
        "INSERT INTO flat VALUES(1,'b','omicron','x'),(2,'a','omicron','y'),(3,'b','other','z');"
        "INSERT INTO _tavro_tables(name,kind) VALUES('flat','table')");
    const auto expect_refusals = [&] {
        for (const char* row : {R"({"n":1,"kind":"a"})", R"({"n":3,"kind":"a"})", R"({"n":9,"kind":"a"})"})
            EXPECT_THAT(ana("table_upsert", fmt::format(R"({{"table":"flat","key_columns":["n"],"rows":[{}]}})", row)),
                        StartsWith("row 0: column 'kind' belongs to a key of which you do not see every column"))
                << row;
        EXPECT_THAT(ana("table_upsert", R"({"table":"flat","key_columns":["n"],"rows":[{"n":1,"note":"y"}]})"),
                    StartsWith("row 0: column 'note' belongs to a key"));
        EXPECT_THAT(ana("table_upsert", R"({"table":"flat","key_columns":["n"],"rows":[{"n":9}]})"),
                    HasSubstr(R"("rows_written":1)"));
    };
    policy("p", "client", "unknown", R"({"tables":{"flat":{"columns":{"code":{"mask":"initial"}}}}})");
    for (const char* n : {"1", "3"})
        EXPECT_THAT(ana("sql_execute", fmt::format(R"({{"sql":"UPDATE flat SET kind='a' WHERE n={}"}})", n)),
                    StartsWith("refused: column 'kind' belongs to a key of which you do not see every column"));
    expect_refusals();
    policy("p", "client", "unknown", R"({"tables":{}})");
    hide({"flat.code"});
    expect_refusals();
    hide({});
    // With nothing hidden the database's own error comes through, which proves that the clash is
    // real.
    EXPECT_THAT(ana("sql_execute", R"({"sql":"UPDATE flat SET kind='a' WHERE n=1"})"), HasSubstr("UNIQUE constraint"));
}

TEST_F(GuessedValues, GetNoLabelOfAKeyedMask) {
    enable_salted();
    pack_set(Caller::administrator(store), "anonymization", true, std::vector<std::string>{"policy"});
    for (const std::string mask : {"anonymization.pseudonym", "x_salted"}) {
        show(R"("id":"allow","team":"allow","pay":{"mask":")" + mask + R"("})");
        // Once stored, a chosen value could be read back as its label, and the same label on
        // another row would hint at that row's value. An existing row and a new one are therefore
        // refused alike.
        for (const char* row : {R"({"id":1,"pay":"omicron"})", R"({"id":9,"team":"north","pay":"omicron"})"})
            EXPECT_THAT(upsert(R"(["id"])", row), StartsWith("row 0: column 'pay' is shown to you through a mask"));
        EXPECT_THAT(upsert(R"(["id"])", R"({"id":1,"team":"north"})"), HasSubstr(R"("rows_written":1)"));
    }
    for (const char* function : {"x_salted", "x_anonymization__pseudonym", "x_anonymization__month_only", "initial"})
        EXPECT_EQ(ana("sql_query", std::string(R"({"sql":"SELECT tavro_mask_)") + function + R"(('omicron') "})"),
                  "refused: this function is not available in a query");
    EXPECT_THAT(ana("extension_transform_test", R"({"name":"salted","samples":["omicron"]})"),
                StartsWith("right 'govern' missing"));
    EXPECT_THAT(ana("extension_transform_test", R"({"code":"function transform(v) { return 'x'; }","samples":["a"]})"),
                HasSubstr(R"("passed":true)"));
}

TEST_F(GuessedValues, DoNotEnterHiddenColumnsThroughSql) {
    const auto write = [&](const std::string& sql) { return ana("sql_execute", R"({"sql":")" + sql + "\"}"); };
    show(R"("id":"allow","team":"allow")");
    const std::string partly =
        "refused: your access policy shows you the columns of 'people' only in part: insert rows with `table_upsert`";
    // The second statement has too few values, the third names only columns that Ana sees. All get
    // the same words, so no database error tells how many columns there are.
    for (const char* sql : {"INSERT INTO people(id,pay) VALUES(5,'mine')", "INSERT INTO people VALUES(5)",
                            "INSERT INTO people(id,team) VALUES(5,'north')"})
        EXPECT_EQ(write(sql), partly) << sql;

    show(R"("id":"allow","team":"allow","pay":{"mask":"initial"})");
    EXPECT_EQ(write("INSERT INTO people(id) VALUES(5)"), partly);
    const std::string some_rows =
        "refused: your access policy shows you only some rows of 'people', and this statement could reach the others: "
        "write single rows with `table_upsert`";
    EXPECT_EQ(write("UPDATE people SET team='north'"), some_rows);
    EXPECT_EQ(write("DELETE FROM people"), some_rows);

    // Without a row filter the mask alone decides. The number of affected rows would answer
    // whether pay is 'omicron', so that condition is refused, while one on id passes.
    policy("p", "team", "North",
           R"({"tables":{"people":{"columns":{"id":"allow","team":"allow","pay":{"mask":"initial"}}}}})");
    EXPECT_EQ(write("UPDATE people SET team='x' WHERE pay='omicron'"),
              "refused: your access policy shows you the column 'people.pay' masked, and this statement would use its "
              "stored values: write with `table_upsert`");
    EXPECT_THAT(write("UPDATE people SET team='west' WHERE id=2"), HasSubstr(R"("rows_affected":1)"));

    show(R"("id":"allow","team":"allow","pay":"allow")");
    EXPECT_THAT(write("INSERT INTO people(id,pay) VALUES(5,'mine')"), HasSubstr(R"("rows_affected":1)"));
}

}  // namespace
}  // namespace tavro
